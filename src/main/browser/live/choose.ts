import { runAppleScript } from '../../control/index.ts'
import { ExplainedError } from '../../errors/index.ts'
import { resolveDefaultBrowser } from '../default/defaultBrowser.ts'
import type { BrowserInfo } from '../types.ts'
import { browserForBundleId } from './browsers.ts'
import { explainFailure } from './failures.ts'

const PROCESSES =
  'tell application "System Events" to get bundle identifier of every process whose background only is false'

/** The browser that the user most likely means: the one in front, else their usual one, else any that runs. */
export async function resolveReadableBrowser(
  frontmostBundleId?: string,
  signal?: AbortSignal,
): Promise<BrowserInfo | null> {
  const inFront = browserForBundleId(frontmostBundleId)
  if (inFront) return inFront
  const running = await runningBrowsers(signal)
  if (running.length < 2) return browserForBundleId(running[0])
  const { bundleId } = await resolveDefaultBrowser()
  const usual = running.find(id => id === bundleId?.toLowerCase())
  return browserForBundleId(usual ?? running[0])
}

/** Their bundle ids. Fails when macOS doesn't tell: none would be a wrong answer. */
async function runningBrowsers(signal?: AbortSignal): Promise<readonly string[]> {
  const result = await runAppleScript(PROCESSES, { timeoutMs: 4000, signal })
  if (!result.ok) throw new ExplainedError(explainFailure(result, 'System Events'))
  const ids = result.output.split(',').map(id => id.trim().toLowerCase())
  return ids.filter(browserForBundleId)
}
