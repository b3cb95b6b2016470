import { app, BrowserWindow, globalShortcut } from 'electron'
import type { ScreenPoint } from '../../contract/index.ts'
import { ExplainedError } from '../errors/index.ts'
import { isOnOrb, isOrbWindow } from '../orb/index.ts'
import { contains } from './displays.ts'
import { canonicalCombo } from './keys/combination.ts'

// Pointer and keys of ours never reach our own windows and shortcuts: there they could approve in the user's place.

const IN_FRONT =
  'DuvevOV itself is in front, and nothing is typed or pressed in its own windows. Bring the other application to the front.'

export const OWN_SHORTCUT = 'This combination belongs to DuvevOV itself, and only the user may press it.'

/** Does what sends keys to the application in front, and ends it as soon as that is ours. */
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
    // Half a text is no success.
    until.throwIfAborted()
    return result
  } finally {
    app.off('browser-window-focus', end)
  }
}

/** Windows of ours that are only there to be looked at. */
const untouchable = new WeakSet<BrowserWindow>()

export function letClicksThrough(window: BrowserWindow): void {
  window.setIgnoreMouseEvents(true)
  untouchable.add(window)
}

/** The system's numbers of those of our windows that let a click through at each of these points. */
export const windowsPassedAt = (...points: readonly ScreenPoint[]): number[] =>
  BrowserWindow.getAllWindows()
    .filter(window => untouchable.has(window) || (isOrbWindow(window) && !points.some(isOnOrb)))
    .map(window => Number(window.getMediaSourceId().split(':')[1]))

/** Where windows overlap, `isCovered` tells whether another application's is on top there. */
export async function refuseOwnWindowAt(
  point: ScreenPoint,
  isCovered: () => Promise<boolean> = async () => false,
): Promise<void> {
  const isAt = (window: BrowserWindow) =>
    isOrbWindow(window) ? isOnOrb(point) : contains(window.getBounds(), point)
  const ours = BrowserWindow.getAllWindows().filter(
    window => window.isVisible() && !window.isMinimized() && !untouchable.has(window) && isAt(window),
  )
  if (ours.length === 0 || (!ours.some(window => window.isFocused()) && (await isCovered()))) return
  throw new ExplainedError(
    'A window of DuvevOV lies at this point, and nothing is pressed in it. Move or minimise it, then try again.',
  )
}

/** Electron's names for keys in combinations that an application may have registered. */
const ACCELERATOR_KEYS: Readonly<Record<string, string>> = {
  enter: 'Return',
  escape: 'Escape',
  space: 'Space',
}

export function isOwnShortcut(combo: string): boolean {
  const tokens = canonicalCombo(combo).split('+')
  const key = tokens.at(-1) ?? ''
  const command = process.platform === 'darwin' ? 'cmd' : 'ctrl'
  const held = [
    tokens.includes(command) && 'CommandOrControl',
    tokens.includes('alt') && 'Alt',
    tokens.includes('shift') && 'Shift',
  ]
  const accelerator = [...held.filter(Boolean), ACCELERATOR_KEYS[key] ?? key.toUpperCase()].join('+')
  return globalShortcut.isRegistered(accelerator)
}
