import { screen } from 'electron'
import type { ScreenPoint, ScreenRect } from '../../../contract/index.ts'
import { getOverlayPrefs } from '../settings/index.ts'
import { centreOf, corners, distance } from './places.ts'
import {
  chosenPlace,
  dimOrb,
  hasActiveTask,
  moveOrb,
  onDisplay,
  orbWindow,
  setTaskActive,
  usualPlace,
} from './window.ts'

// How the orb makes way for what is done on the screen.

const ACTING_OPACITY = 0.8
const TASK_OPACITY = 0.48
/** The orb is brighter for a moment in its new corner, so that the user sees where it went. */
const PULSE = { opacity: 0.65, ms: 1000, stepMs: 50 }

/** Where the user had the orb before a task, and the corner where it is now. */
let before: ScreenPoint | null = null
let corner: ScreenPoint | null = null

/** Moves the orb out of the way for a single action. */
export function moveToCorner(): void {
  const bounds = orbWindow()?.getBounds()
  if (!bounds) return
  const places = corners(screen.getDisplayNearestPoint(bounds).workArea, bounds)
  moveOrb(
    places.reduce((best, each) => (distance(each, bounds) < distance(best, bounds) ? each : best)),
    true,
  )
  if (!hasActiveTask()) dimOrb(ACTING_OPACITY)
}

/** Makes the orb less visible during a task on the screen, and lets every click through. */
export function setOverlayCuActive(active: boolean): void {
  setTaskActive(active)
  const { pinned, unfocusedOpacity } = getOverlayPrefs()
  const usual = pinned ? 1 : unfocusedOpacity
  dimOrb(active ? TASK_OPACITY : usual)
}

/** Moves the orb into the corner that is farthest from the window on which a task works. */
export function parkOrbForTask(target: ScreenRect): void {
  const bounds = orbWindow()?.getBounds()
  if (!bounds) return
  before ??= { x: bounds.x, y: bounds.y }
  const middle = centreOf(target)
  const far = (place: ScreenPoint) => distance(centreOf({ ...bounds, ...place }), middle)
  const best = corners(screen.getDisplayNearestPoint(middle).workArea, bounds).reduce((farthest, each) =>
    far(each) > far(farthest) ? each : farthest,
  )
  if (corner?.x === best.x && corner.y === best.y) return
  corner = best
  moveOrb(best, true)
  if (hasActiveTask()) pulse()
}

function pulse(): void {
  const steps = PULSE.ms / PULSE.stepMs
  let step = 0
  dimOrb(PULSE.opacity)
  const timer = setInterval(() => {
    step += 1
    if (step === steps || !hasActiveTask()) clearInterval(timer)
    if (!hasActiveTask()) return
    const eased = 1 - (1 - step / steps) ** 2
    dimOrb(PULSE.opacity - (PULSE.opacity - TASK_OPACITY) * eased)
  }, PULSE.stepMs)
}

/** Brings the orb back to where the user had it before the task. */
export function restoreOrbPosition(): void {
  const place = before
  before = null
  corner = null
  if (place) moveOrb(place, true)
}

/** Where the orb was when the cockpit took its place. That has an orb of its own. */
let hiddenAt: ScreenPoint | null = null
/** Whether the orb will be seen again once the cockpit is closed. In a browser it never is. */
let comesBack = false

export const isOrbComingBack = (): boolean => comesBack

export function hideOrbForCockpit(): void {
  const window = orbWindow()
  if (!window) return
  const { x, y } = window.getBounds()
  hiddenAt ??= { x, y }
  comesBack ||= window.isVisible()
  window.hide()
}

export function restoreOrbAfterCockpit(): void {
  const place = hiddenAt
  hiddenAt = null
  comesBack = false
  if (place) moveOrb(place, true)
  orbWindow()?.showInactive()
}

export const isOrbHiddenOrParked = (): boolean => hiddenAt !== null || corner !== null

/** On Windows, the orb would stay where a display was unplugged, and come back there. */
export function leaveLostDisplays(): void {
  before &&= onDisplay(before)
  hiddenAt &&= onDisplay(hiddenAt)
  const bounds = orbWindow()?.getBounds()
  const place = bounds && onDisplay(bounds)
  if (place && place !== bounds) moveOrb(place)
}

/** Windows also counts a display as gone while it sleeps. */
export function returnToDisplay(): void {
  const place = chosenPlace() ?? usualPlace()
  const isAside = isOrbHiddenOrParked()
  before &&= place
  hiddenAt &&= place
  if (!isAside) moveOrb(place)
}
