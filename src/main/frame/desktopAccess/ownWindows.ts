import { app, BrowserWindow } from 'electron'
import type { ScreenPoint } from '../../../contract/index.ts'
import { ExplainedError } from '../errors/index.ts'
import { isOnOrb, isOrbWindow } from '../orb/index.ts'
import { contains } from './displays.ts'

// Agents must never reach our own windows and shortcuts with pointer and keys, or they could approve something in the
// user's place.

const IN_FRONT =
  'DuvevOV itself is in front, and nothing is typed or pressed in its own windows. Bring the other application to the front.'

/** Runs something that types into the application in front, and ends it as soon as that is our own. */
export async function typeElsewhere<Result>(
  work: (signal: AbortSignal) => Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  if (BrowserWindow.getFocusedWindow()) throw new ExplainedError(IN_FRONT)
  const away = new AbortController()
  const end = () => away.abort(new ExplainedError('DuvevOV came to the front, so the typing ended there.'))
  app.on('browser-window-focus', end)
  try {
    const until = AbortSignal.any([away.signal, ...(signal ? [signal] : [])])
    const result = await work(until)
    // The typing may have been interrupted, and half a text is no success.
    until.throwIfAborted()
    return result
  } finally {
    app.off('browser-window-focus', end)
  }
}

/** Our windows that only show something, and let every click through. */
const untouchable = new WeakSet<BrowserWindow>()

export function letClicksThrough(window: BrowserWindow): void {
  window.setIgnoreMouseEvents(true)
  untouchable.add(window)
}

/** The ids of our windows that let a click through at each of these points. */
export const windowsPassedAt = (...points: readonly ScreenPoint[]): number[] =>
  BrowserWindow.getAllWindows()
    .filter(window => untouchable.has(window) || (isOrbWindow(window) && !points.some(isOnOrb)))
    .map(window => Number(window.getMediaSourceId().split(':')[1]))

/** Throws if a click at this point would reach a window of ours. `isOursAt` is asked if several windows lie there. */
export async function refuseOwnWindowAt(
  point: ScreenPoint,
  isOursAt: (point: ScreenPoint) => Promise<boolean>,
): Promise<void> {
  const isAt = (window: BrowserWindow) =>
    isOrbWindow(window) ? isOnOrb(point) : contains(window.getBounds(), point)
  const ours = BrowserWindow.getAllWindows().filter(
    window => window.isVisible() && !window.isMinimized() && !untouchable.has(window) && isAt(window),
  )
  if (ours.length === 0 || !(await isOursAt(point))) return
  throw new ExplainedError(
    'A window of DuvevOV lies at this point, and nothing is pressed in it. Move or minimise it, then try again.',
  )
}
