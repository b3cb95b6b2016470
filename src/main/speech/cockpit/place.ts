import { screen } from 'electron'
import type { ScreenRect } from '../../../contract/index.ts'
import { centreOf, movedWithin } from '../../frame/orb/index.ts'

const USUAL = { width: 900, height: 640 }
/** The smallest size in which the orb and the buttons fit. */
export const LEAST = { width: 640, height: 480 }
/** A number beyond any display. The system takes no larger ones. */
const FARTHEST = 1_000_000

const isUsable = (stored: Partial<ScreenRect>): stored is ScreenRect =>
  [stored.x, stored.y, stored.width, stored.height].every(
    value => Number.isInteger(value) && Math.abs(Number(value)) < FARTHEST,
  )

/**
 * The window's place: where the user has left it, but whole on a display that is there. At first, the middle of the
 * main one.
 */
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
  return { ...size, ...movedWithin(area, corner, size) }
}
