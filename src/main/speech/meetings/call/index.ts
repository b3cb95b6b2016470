import { BrowserWindow } from 'electron'
import { audioTap, howToBuild } from '../../../../contract/companions.ts'
import type { MeetingApp, MeetingRow, OpenCall } from '../../../../contract/index.ts'
import type { WindowInfo } from '../../../frame/desktopAccess/index.ts'
import { browserForBundleId } from '../../../services/browser/index.ts'
import type { Voice } from '../state.ts'
import { startAudioTap, type TapTarget } from './capture.ts'
import { createAppLane } from './lane.ts'
import { followSpeakers } from './speakers.ts'
import { callWindowIn, isBrowser, scanWindows } from './windows.ts'

export { probeScreenPermission } from './capture.ts'
export { callWindowIn, followWindow, scanWindows } from './windows.ts'

interface Listener {
  readonly onSegment: (voice: Voice, startOffsetMs: number, wav: Buffer) => void
  /** The call's sound has stopped for good. The reason is a sentence for the user. */
  readonly onLost: (reason: string) => void
  readonly onNamesMissing: (reason: string) => void
}

/** During a call, a tab can have any name. So where only one browser is open, that has it. */
async function find(appId: MeetingApp | null, title: string): Promise<WindowInfo | undefined> {
  const windows = (await scanWindows()) ?? []
  const call = callWindowIn(windows, appId, title)
  if (call || (appId !== 'meet' && appId !== 'teams')) return call
  // Without Electron, our own windows are a browser's, too.
  const own = BrowserWindow.getAllWindows().map(window => window.getTitle())
  const [first, ...others] = windows.filter(window => isBrowser(window) && !own.includes(window.title))
  return others.every(({ ownerName }) => ownerName === first?.ownerName) ? first : undefined
}

export async function findCall(appId: MeetingApp, title: string): Promise<OpenCall | null> {
  const window = await find(appId, title)
  if (!window) return null
  return { application: window.ownerName, isBrowser: isBrowser(window), hasNames: hasNames(window) }
}

const hasNames = ({ bundleId }: WindowInfo) => browserForBundleId(bundleId ?? undefined) !== null

/** Records what a call's application plays, with the names of those who seem to speak, until the answer is called. */
export function hearCall(
  { appId, title, startedAt }: Pick<MeetingRow, 'appId' | 'title' | 'startedAt'>,
  { onSegment, onLost, onNamesMissing }: Listener,
): () => void {
  let isOver = false
  let end = () => {}

  function lose(reason: string): void {
    if (isOver) return
    console.log(`[Meeting] app-audio lane lost (${reason}) — continuing on the microphone alone`)
    leave()
    onLost(LOST[reason] ?? BROKEN_OFF)
  }

  function leave(): void {
    isOver = true
    end()
  }

  async function begin(): Promise<void> {
    const window = await find(appId, title)
    if (isOver) return
    if (!window || !appId) return lose('no-window')
    const target: TapTarget = {
      bundleId: window.bundleId ?? window.ownerName,
      windowTitleHint: window.title || undefined,
    }
    const speakers = hasNames(window) ? followSpeakers(appId, target, onNamesMissing) : null
    const lane = createAppLane(
      () => Date.now() - Date.parse(startedAt),
      (startOffsetMs, wav) =>
        onSegment({ lane: 'meeting', maybeName: speakers?.whoSpoke() }, startOffsetMs, wav),
    )
    const stop = startAudioTap(target, window.pid, {
      onFrame: lane.hear,
      onSpeechStart() {
        speakers?.speechStarts()
        lane.speechStarts()
      },
      onSpeechEnd() {
        lane.speechEnds()
        speakers?.speechEnds()
      },
      onExit: lose,
    })
    end = () => {
      stop()
      lane.flush()
      speakers?.speechEnds()
    }
  }
  begin().catch(error => {
    console.error('[Meeting] app-audio lane failed to start:', error)
    lose('lane-error')
  })
  return leave
}

const BROKEN_OFF = 'The sound of the call broke off. From here on, only your side is recorded.'
const LOST: Readonly<Record<string, string>> = {
  'no-window':
    'No window with the call was found, so only your side is recorded. Next time, open the call first.',
  'no-helper': `tvk-audiotap is missing, so only your side of the call is recorded. ${howToBuild(audioTap(process.platform))}`,
  'app-quit': 'The application with the call was closed. From here on, only your side is recorded.',
  NO_DISPLAY: 'Without a display, the sound of the call can’t be recorded. From here on, only your side is.',
}
