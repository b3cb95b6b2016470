import { type BrowserWindow, type BrowserWindowConstructorOptions, screen } from 'electron'
import type { OverlayPushes, ScreenPoint, ScreenRect } from '../../../contract/index.ts'
import { ORB_CANVAS_SIZE, ORB_CORE_HIT_FRACTION } from '../../../contract/overlay.ts'
import { push } from '../messages/index.ts'
import { getOverlayPrefs } from '../settings/index.ts'
import { getAppPref, logToDisk, setAppPref } from '../storage/index.ts'
import { attachWindowDiagnostics, openFloatingWindow, reviveOnce } from '../window/index.ts'
import {
  centreOf,
  contains,
  defaultPlace,
  distance,
  movedWithin,
  orbHalf,
  type Size,
  storedPlace,
  toStore,
  windowSize,
} from './places.ts'

const PLACE = 'chief_overlay_position'

let orb: BrowserWindow | null = null
/**
 * The orb's size, to which its window is set again after each move: between displays with different scales, a move
 * would change it.
 */
let size: Size = windowSize(1)
let opacity = 1
let isHearing = false
let isOutOfSight = false
/** What the page has last asked for. */
let isClickedThrough: boolean | null = null
let isTaskActive = false

export const orbWindow = (): BrowserWindow | null => (orb?.isDestroyed() ? null : orb)

/** Windows whose pages are told all that the orb's page is told. */
const companions = new Set<BrowserWindow>()

export function registerAuxWindow(window: BrowserWindow): void {
  companions.add(window)
  window.once('closed', () => companions.delete(window))
}

export function sendOverlayEvent<C extends keyof OverlayPushes>(
  channel: C,
  ...payload: Parameters<OverlayPushes[C]>
): void {
  for (const window of [orbWindow(), ...companions]) push(window, channel, ...payload)
}

/** Opens the orb's window. `ready` runs each time its page has been loaded. */
export function openOrb(ready: () => void): void {
  size = windowSize(getOverlayPrefs().sizeScale)
  const place = chosenPlace() ?? usualPlace()
  const options = { ...LOOK, ...size, ...place }
  const window = openFloatingWindow({ page: 'overlay/index.html', bridge: 'overlay.cjs', options }, 'overlay')
  orb = window
  attachWindowDiagnostics(window, 'OverlayWindow')
  if (process.platform === 'linux') window.setShape(disc(size))
  window.webContents.on('did-finish-load', ready)
  reviveOnce(window)
  window.once('ready-to-show', () => window.showInactive())
  window.on('closed', () => {
    orb = null
  })
  logToDisk('[OverlayWindow] Created')
}

const LOOK: BrowserWindowConstructorOptions = {
  title: 'Kaelo',
  // The orb can lie in a corner, and its window then reaches past the edges.
  enableLargerThanScreen: true,
  webPreferences: { autoplayPolicy: 'no-user-gesture-required' },
}

/** Where the user has put the orb, if a display is there. */
export function chosenPlace(): ScreenPoint | null {
  const areas = screen.getAllDisplays().map(({ workArea }) => workArea)
  return storedPlace(getAppPref(PLACE), size, areas)
}

/** A place for the orb, or the usual one if no display is there any more. */
export function onDisplay(place: ScreenPoint): ScreenPoint {
  const centre = centreOf({ ...place, ...size })
  return screen.getAllDisplays().some(({ bounds }) => contains(bounds, centre)) ? place : usualPlace()
}

export const usualPlace = () => defaultPlace(screen.getPrimaryDisplay().workArea, size)

/**
 * The orb's shape, as rows of its window. On Linux a window that lets clicks through doesn't feel the pointer either,
 * so there the window gets this shape.
 */
function disc(of: Size): ScreenRect[] {
  const centre = centreOf({ x: 0, y: 0, ...of })
  const radius = reach(of)
  return Array.from({ length: 2 * radius }, (_, row) => {
    const half = Math.round(Math.sqrt(radius ** 2 - (row + 0.5 - radius) ** 2))
    return { x: centre.x - half, y: centre.y - radius + row, width: 2 * half, height: 1 }
  })
}

/** How far from its centre the orb feels the pointer, with the line of its ring. */
const reach = (of: Size) =>
  Math.ceil((orbHalf(of) / (ORB_CANVAS_SIZE / 2)) * ORB_CANVAS_SIZE * ORB_CORE_HIT_FRACTION) + 2

/**
 * Whether a click at this point would reach the orb. Elsewhere its window lets clicks through, and during a task
 * everywhere.
 */
export function isOnOrb(point: ScreenPoint): boolean {
  const window = orbWindow()
  if (isTaskActive && process.platform !== 'linux') return false
  return !!window?.isVisible() && distance(centreOf(window.getBounds()), point) <= reach(size)
}

export const isOrbWindow = (window: BrowserWindow): boolean => window === orb

/** During a task on the screen, every click goes through, whatever is asked for. */
export function letClicksThroughOrb(ignore: boolean): void {
  if (process.platform === 'linux') return
  orbWindow()?.setIgnoreMouseEvents(ignore || isTaskActive, { forward: true })
}

/** For a task on the screen: none of its own clicks may end on the orb. */
export function setTaskActive(active: boolean): void {
  isTaskActive = active
  letClicksThroughOrb(true)
}

export const hasActiveTask = (): boolean => isTaskActive

export function letPageChooseClicks(ignore: boolean): void {
  if (!orbWindow() || isTaskActive) return
  letClicksThroughOrb(ignore)
  isClickedThrough = ignore
}

export const chosenClicks = (): boolean | null => isClickedThrough

/** Sets how visible the orb is. While the microphone is open it is always seen in full. */
export function dimOrb(to: number): void {
  opacity = to
  const shown = isHearing ? 1 : opacity
  orbWindow()?.setOpacity(isOutOfSight ? 0 : shown)
}

/** Takes the orb out of sight while a picture is taken, whatever becomes of it meanwhile. */
export function keepOutOfSight(isKept: boolean): void {
  isOutOfSight = isKept
  dimOrb(opacity)
}

export function showHearing(hears: boolean): void {
  isHearing = hears
  dimOrb(opacity)
}

/** Sets how visible the orb is, depending on whether the user is in the application. */
export function setOverlayFocused(appFocused: boolean): void {
  const { pinned, unfocusedOpacity } = getOverlayPrefs()
  const focused = pinned || appFocused
  dimOrb(focused ? 1 : unfocusedOpacity)
  if (pinned || !focused) letClicksThroughOrb(!focused)
  sendOverlayEvent('overlay:focusChange', { focused })
}

/** The user may move the orb while it is at rest or listens. */
export const setMovable = (movable: boolean): void => orbWindow()?.setMovable(movable)

export function moveOrb({ x, y }: ScreenPoint, animate = false): void {
  orbWindow()?.setBounds({ x: Math.round(x), y: Math.round(y), ...size }, animate)
}

/** Moves the orb to where the user has let it go, and stores that place. */
export function placeOrb(place: ScreenPoint): void {
  const window = orbWindow()
  if (!window) return
  moveOrb(place)
  const centre = centreOf({ ...place, ...size })
  setAppPref(PLACE, toStore(centre, screen.getDisplayNearestPoint(centre).id))
}

export function resetOverlayPosition(): void {
  setAppPref(PLACE, '')
  moveOrb(usualPlace(), true)
}

export function keepOnScreen(): void {
  const window = orbWindow()
  if (!window) return
  const { x, y } = window.getBounds()
  const area = screen.getDisplayNearestPoint(centreOf({ x, y, ...size })).workArea
  const place = movedWithin(area, { x, y }, size)
  if (place.x !== x || place.y !== y) moveOrb(place, true)
}
