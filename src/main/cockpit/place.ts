import { screen } from 'electron'
import type { ScreenRect } from '../../contract/index.ts'
import { centreOf, within } from '../orb/index.ts'

const USUAL = { width: 900, height: 640 }
/** No smaller, or its orb and the buttons don't fit. */
export const LEAST = { width: 640, height: 480 }
/** Beyond any display; the system takes no larger numbers. */
const FARTHEST = 1_000_000

const isUsable = (stored: Partial<ScreenRect>): stored is ScreenRect =>
  [stored.x, stored.y, stored.width, stored.height].every(
    value => Number.isInteger(value) && Math.abs(Number(value)) < FARTHEST,
  )

/** Where the user has left the window, but whole on a display that is there. At first, the middle of the main one. */
export function placeFor(stored: Partial<ScreenRect>): ScreenRect {
  const isKnown = isUsable(stored)
  const display = isKnown ? screen.getDisplayNearestPoint(centreOf(stored)) : screen.getPrimaryDisplay()
  const area = display.workArea
  const wanted = isKnown ? stored : USUAL
  const size = {
    width: Math.max(LEAST.width, Math.min(wanted.width, area.width)),
    height: Math.max(LEAST.height, Math.min(wanted.height, area.height)),
  }
  const middle = centreOf(area)
  const corner = isKnown
    ? stored
    : { x: middle.x - Math.round(size.width / 2), y: middle.y - Math.round(size.height / 2) }
  return { ...size, ...within(area, corner, size) }
}
