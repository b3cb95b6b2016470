/*
 * Carries out what is asked of the desktop by three ways: PowerShell scripts find and activate
 * windows, `atDesk` moves the pointer and presses keys, and UI Automation reads and operates
 * elements. Callers speak in points, which become pixels on the way in and points again on the way
 * out. Applications are known by an id of process name and pid, which has to be built alike
 * wherever ids are compared. Clicks and drags first settle the button, then check the place, then
 * act and report where the pointer really is.
 */
import type { ScreenPoint } from '../../../../contract/index.ts'
import type { DispatchReadback, PlatformAdapter } from '../adapter.ts'
import { atDesk, type PointerButton } from '../desk/index.ts'
import { toPixels, toPoints } from '../displays.ts'
import { resolveLibraryKey } from '../keys/library.ts'
import { virtualKeys } from '../keys/virtual.ts'
import { isOwnShortcut, OWN_SHORTCUT } from '../ownShortcuts.ts'
import { refuseOwnWindowAt, typeElsewhere } from '../ownWindows.ts'
import { runPS } from '../powershell.ts'
import { readback } from '../readback.ts'
import { registryText } from '../registry.ts'
import { boundsOf, checkActivation, displayInfos, targetsIn } from '../targets.ts'
import { listWindows } from '../windowList.ts'
import { FOREGROUND_WINDOW_SCRIPT, ownerAtScript, SET_FOREGROUND_SCRIPT_TEMPLATE } from './scripts.ts'
import { startUia, stopUia, uiaKeys, uiaNameAt, uiaPerform, uiaSnapshot } from './uia.ts'

/**
 * Has the same form as `targetIdOf` gives without a bundle id, so ids from the window list and
 * from the foreground window can be compared.
 */
export const makeAppId = (processName: string, pid: number): string => `${processName}:${pid}`

/**
 * The last colon separates, since a name may have colons, too: "a:b:12" gives "a:b" and 12.
 * Without a colon, or with a pid that isn't a positive finite number, the result is null.
 */
export function parseAppId(appId: string): { readonly processName: string; readonly pid: number } | null {
  const colon = appId.lastIndexOf(':')
  const pid = Number(appId.slice(colon + 1))
  return colon >= 0 && pid > 0 && Number.isFinite(pid) ? { processName: appId.slice(0, colon), pid } : null
}

async function queryForegroundWindow() {
  const answer = parsed(await runPS(FOREGROUND_WINDOW_SCRIPT))
  const { pid, processName, title } = answer as { pid?: number; processName?: string; title?: string }
  return pid && processName ? { appId: makeAppId(processName, pid), processName, title: title ?? '' } : null
}

/**
 * Never throws. No output and a JSON `null` both become an empty object, so callers simply find no
 * `pid` in it.
 */
function parsed(output: string | null): object {
  try {
    return JSON.parse(output ?? '{}') ?? {}
  } catch {
    return { ok: false, reason: 'unparseable activation result' }
  }
}

async function moveTo(x: number, y: number): Promise<DispatchReadback> {
  return readback({ x, y }, toPoints(await atDesk('move', toPixels({ x, y }))))
}

/** Whether a click at this point would reach a window of ours, if several lie there. */
async function isOursAt(point: ScreenPoint): Promise<boolean> {
  if (process.platform !== 'win32') return true
  const { pid } = parsed(await runPS(ownerAtScript(toPixels(point)))) as { pid?: number }
  // Without an answer from the script, the window counts as ours. A pid of 0 means that no owner
  // was found, and that isn't ours.
  return pid === undefined || pid === process.pid
}

/**
 * For left-handed people, Windows exchanges the buttons, also those that a program presses. Asked before the place is
 * checked: a window of ours could open there meanwhile.
 */
async function buttonFor(meant: PointerButton): Promise<PointerButton> {
  if (process.platform !== 'win32' || meant === 'middle') return meant
  // If the setting can't be read, the buttons count as not exchanged.
  const swapped = await registryText('HKCU\\Control Panel\\Mouse', 'SwapMouseButtons').catch(() => undefined)
  if (swapped !== '1') return meant
  // With exchanged buttons, a right press arrives as a left click, so "left" has to be sent as
  // "right".
  return meant === 'left' ? 'right' : 'left'
}

/**
 * Gives undefined for other applications, so that `??` goes on to the real action.
 */
const refusedOwn = (appId: string) =>
  parseAppId(appId)?.pid === process.pid
    ? ({ ok: false, error: 'That is DuvevOV itself, and only the user presses anything there.' } as const)
    : undefined

async function getFrontmost() {
  const front = await queryForegroundWindow()
  return front && { appId: front.appId, appName: front.processName }
}

/** The adapter for Windows. Linux also uses its pointer, keys and pictures. */
export const windowsAdapter: PlatformAdapter = {
  checkPermissions: () => ({ accessibility: true, screenRecording: 'granted', listedName: 'DuvevOV' }),
  getDisplays: displayInfos,
  listTargets: async () => targetsIn(await listWindows()),
  async activateTarget(appId) {
    const target = parseAppId(appId)
    const refused = (reason: string) => ({ ok: false, measuredFrontmost: null, reason })
    if (!target) return refused(`Invalid appId: ${appId}`)
    const output = await runPS(SET_FOREGROUND_SCRIPT_TEMPLATE(target.pid))
    if (!output) return refused(`Activation script failed for '${appId}'`)
    const { ok, reason } = parsed(output) as { ok?: boolean; reason?: string }
    // The script's `ok` only says that Windows accepted the request, so the front is measured up
    // to five times, 300 ms apart. The script looks for the pid alone, but here the whole id has
    // to match.
    if (ok) return checkActivation(appId, getFrontmost)
    return refused(
      reason ??
        `Could not bring '${appId}' to the foreground: Windows left it to you. Click its window, then try again.`,
    )
  },
  snapshotElements: async appId => refusedOwn(appId) ?? uiaSnapshot(appId),
  performOnElement: async (appId, ...action) => refusedOwn(appId) ?? uiaPerform(appId, ...action),
  nameAt: (appId, point) => uiaNameAt(appId, toPixels(point)),
  getFrontmost,
  async getKeyWindow() {
    const front = await queryForegroundWindow()
    return front && { appId: front.appId, title: front.title }
  },
  getFocusedElement: async () => ({ supported: false }),
  getModalState: async () => ({
    supported: false,
    modal: false,
    detail: 'modal detection is not available on Windows yet (needs UI Automation)',
  }),
  windowBounds: async (appId, index) => boundsOf(targetsIn(await listWindows()), appId, index),
  // On Linux, only the library for pointer and keys is loaded.
  async startDispatcher() {
    await atDesk('load', undefined)
    if (process.platform === 'win32') await startUia()
  },
  stopDispatcher: async () => stopUia(),
  async dispatchClick(x, y, button, count, signal) {
    const pressed = await buttonFor(button)
    // Its result isn't used, so only a rejection keeps the click from happening.
    await refuseOwnWindowAt({ x, y }, isOursAt)
    await atDesk('click', { at: toPixels({ x, y }), button: pressed, count }, signal)
    // Needs `this`, so the method has to be called on the adapter. A position that can't be read
    // is null and doesn't make a finished click fail.
    return readback({ x, y }, await this.cursorLocation())
  },
  dispatchMove: moveTo,
  async dispatchDrag(x1, y1, x2, y2, signal) {
    const button = await buttonFor('left')
    // The button goes down at one end and up at the other, so both are checked before anything is
    // pressed.
    for (const end of [
      { x: x1, y: y1 },
      { x: x2, y: y2 },
    ]) {
      await refuseOwnWindowAt(end, isOursAt)
    }
    await atDesk('drag', { from: toPixels({ x: x1, y: y1 }), to: toPixels({ x: x2, y: y2 }), button }, signal)
    return readback({ x: x2, y: y2 }, await this.cursorLocation())
  },
  async dispatchScroll(x, y, dx, dy) {
    await atDesk('scroll', { at: toPixels({ x, y }), x: dx, y: dy })
  },
  // `atDesk` gets the `until` that `typeElsewhere` hands in, not the caller's signal.
  dispatchType: (text, { signal, pauseMs } = {}) =>
    typeElsewhere(until => atDesk('type', { text, pauseMs }, until), signal),
  async dispatchKey(combo) {
    const stroke = resolveLibraryKey(combo)
    if (!stroke.ok) return stroke
    if (isOwnShortcut(combo)) return { ok: false, reason: OWN_SHORTCUT }
    const keys = process.platform === 'win32' ? virtualKeys(stroke) : null
    await typeElsewhere(async until => {
      // UI Automation gets the keys first on Windows. If it doesn't take them, or there are no
      // virtual keys, the stroke is tapped as usual.
      if (!keys || !(await uiaKeys(keys, until))) await atDesk('tap', stroke, until)
    })
    return { ok: true }
  },
  cursorLocation: async () => atDesk('position', undefined).then(toPoints, () => null),
}
