import { addressField, runAppleScript } from '../../../frame/desktopAccess/index.ts'
import { browserForBundleId } from './browsers.ts'
import { whileRunning } from './scripts.ts'

/** Browsers whose tabs can't be asked, by their bundle ids, and those of Windows by the names of their processes. */
const OTHERS =
  /browser|chrom|firefox|mozilla|safari|edgemac|vivaldi|opera|librewolf|waterfox|^(msedge|brave|arc|iexplore|zen|dia|comet):/i

export const isBrowser = (appId: string): boolean => browserForBundleId(appId) !== null || OTHERS.test(appId)

/**
 * The address of the page that a browser has in front, empty for a new tab, null where it can't be learnt. No script
 * runs in the page for it, which many browsers refuse.
 */
export const addressInFront = (appId: string, signal?: AbortSignal): Promise<string | null> =>
  process.platform === 'darwin' ? addressOfTab(appId, signal) : addressOnWindows(appId)

async function addressOfTab(appId: string, signal?: AbortSignal): Promise<string | null> {
  const browser = browserForBundleId(appId)
  if (!browser) return null
  const { name, family } = browser
  const tab = family === 'chromium' ? 'active tab' : 'current tab'
  const script = whileRunning(name, `tell application "${name}" to get URL of ${tab} of front window`)
  const answer = await runAppleScript(script, { signal })
  if (!answer.ok) return null
  return answer.output === 'missing value' ? '' : answer.output.replace(/^"|"$/g, '')
}

async function addressOnWindows(appId: string): Promise<string | null> {
  const written = await addressField(appId)
  return written === null ? null : addressFromShown(written)
}

/**
 * The whole address, from what a browser shows of it: the beginning is often left out. Null if something else stands
 * there, since somebody is typing then.
 */
export function addressFromShown(written: string): string | null {
  const address = written.trim().replace(/^view-source:/i, '')
  if (address === '' || /^([\w-]+:\/\/|about:|data:)/i.test(address)) return address
  return /^[^\s/:?#]+\.[^\s/:?#]+(:\d+)?([/?#]|$)/.test(address) ? `https://${address}` : null
}
