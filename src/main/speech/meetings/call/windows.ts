import type { MeetingApp, MeetingRow } from '../../../../contract/index.ts'
import { listWindows, type WindowInfo } from '../../../frame/desktopAccess/index.ts'

const BROWSER = /chrom(?:e|ium)|edge|safari|firefox|\barc\b|brave|opera|vivaldi/i
const MEET_CODE = /\b[a-z]{3}-[a-z]{4}-[a-z]{3}\b/
const MEET = /(?<![a-z])meet(?![a-z])/i
/** The titles of Meet's own pages, which are shown before and after a call. */
const NO_CALL = new RegExp(`^(?:google )?meet(?: [-–—] .*(?:${BROWSER.source}).*)?$`, 'i')
const TEAMS = /microsoft teams|teams\.(?:microsoft\.com|live\.com|cloud\.microsoft)/i

/** Shorter names of meetings occur in the titles of many windows, and say nothing. */
const SHORTEST_NAME = 4

export const isBrowserWindow = ({ ownerName, bundleId }: WindowInfo) =>
  BROWSER.test(`${ownerName} ${bundleId ?? ''}`)

/** The code by which Meet knows a call, where its window's title has it. */
export const meetCodeIn = (title: string): string | undefined => MEET_CODE.exec(title)?.[0]

/**
 * The window in which a call takes place. That of a Meet call has the call's code or the meeting's name in its title.
 */
export function callWindowIn(
  windows: readonly WindowInfo[],
  appId: MeetingApp | null,
  meetingTitle: string,
): WindowInfo | undefined {
  const inBrowser = windows.filter(isBrowserWindow)
  if (appId === 'teams') {
    const own = windows.find(
      each => !isBrowserWindow(each) && /teams(?!peak)/i.test(`${each.ownerName} ${each.bundleId ?? ''}`),
    )
    return own ?? inBrowser.find(({ title }) => TEAMS.test(title))
  }
  if (appId !== 'meet') return undefined
  const name = meetingTitle.trim().toLowerCase()
  return (
    inBrowser.find(({ title }) => MEET_CODE.test(title)) ??
    inBrowser.find(({ title }) => name.length >= SHORTEST_NAME && title.toLowerCase().includes(name)) ??
    inBrowser.find(({ title }) => MEET.test(title) && !NO_CALL.test(title))
  )
}

/** All open windows; null where they can't be listed. */
export async function scanWindows(): Promise<WindowInfo[] | null> {
  try {
    return await listWindows()
  } catch (error) {
    console.warn('[Meeting] window scan failed:', error)
    return null
  }
}

const LOOK_FOR_WINDOW_MS = 30_000

/** Tells when the window of a call has disappeared, and when it is there again, until the signal is aborted. */
export function followWindow(
  { appId, title }: Pick<MeetingRow, 'appId' | 'title'>,
  signal: AbortSignal,
  tell: (isThere: boolean) => void,
): void {
  /** How often in a row it was missing; null until it was seen. */
  let misses: number | null = null
  async function look(): Promise<void> {
    const windows = await scanWindows()
    if (signal.aborted || !windows) return
    if (callWindowIn(windows, appId, title)) {
      if (misses && misses > 1) tell(true)
      misses = 0
    } else if (misses !== null && ++misses === 2) tell(false)
  }
  void look()
  const timer = setInterval(look, LOOK_FOR_WINDOW_MS)
  signal.addEventListener('abort', () => clearInterval(timer))
}
