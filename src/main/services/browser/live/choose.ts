import { runAppleScript } from '../../../frame/desktopAccess/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { resolveDefaultBrowser } from '../default/defaultBrowser.ts'
import type { BrowserInfo } from '../types.ts'
import { browserForBundleId } from './browsers.ts'
import { explainFailure } from './failures.ts'

const PROCESSES =
  'tell application "System Events" to get bundle identifier of every process whose background only is false'

export interface Hints {
  readonly frontmostBundleId?: string | undefined
  /** The name of the browser in which the chief has worked last for this conversation. */
  readonly lastUsed?: string | undefined
}

/**
 * The browser that the user most likely means: the one in front, else the one that they have approved last, else their
 * usual one, else any that runs. The one in front isn't enough: after an approval, that is our own window.
 */
export async function resolveReadableBrowser(
  { frontmostBundleId, lastUsed }: Hints = {},
  signal?: AbortSignal,
): Promise<BrowserInfo | null> {
  const inFront = browserForBundleId(frontmostBundleId)
  if (inFront) return inFront
  const running = await runningBrowsers(signal)
  if (running.length < 2) return browserForBundleId(running[0])
  const last = running.map(browserForBundleId).find(browser => browser?.name === lastUsed)
  if (last) return last
  const { bundleId } = await resolveDefaultBrowser()
  const usual = running.find(id => id === bundleId?.toLowerCase())
  return browserForBundleId(usual ?? running[0])
}

/**
 * The bundle ids of the browsers that run. Fails if macOS doesn't tell, since an empty list would be a wrong answer.
 */
async function runningBrowsers(signal?: AbortSignal): Promise<readonly string[]> {
  const result = await runAppleScript(PROCESSES, { timeoutMs: 4000, signal })
  if (!result.ok) throw new ExplainedError(explainFailure(result, 'System Events'))
  const ids = result.output.split(',').map(id => id.trim().toLowerCase())
  return ids.filter(browserForBundleId)
}
