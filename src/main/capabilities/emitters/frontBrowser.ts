import { type ReadableBrowser, resolveReadableBrowser } from '../../browser/index.ts'
import { getPlatformAdapter } from '../../control/index.ts'
import { ExplainedError } from '../../errors/index.ts'

/** Where it can't be told, nothing: a running browser is then looked for without it. */
export async function frontmostAppId(): Promise<string | undefined> {
  try {
    return (await getPlatformAdapter().getFrontmost())?.appId
  } catch (error) {
    console.warn('[Browser] the frontmost application is unknown:', error)
    return undefined
  }
}

export async function frontBrowser(): Promise<ReadableBrowser> {
  const browser = await resolveReadableBrowser(await frontmostAppId())
  if (browser) return browser
  throw new ExplainedError('no browser is running that I can work with. Open the page and ask me again.')
}
