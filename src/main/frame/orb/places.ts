import type { ScreenPoint, ScreenRect } from '../../../contract/index.ts'
import { CONSOLE_H, CONSOLE_W, ORB_CANVAS_SIZE } from '../../../contract/overlay.ts'

// Places are those of the window's upper left corner, unless a centre is named. The window is larger than the orb.

export interface Size {
  readonly width: number
  readonly height: number
}

/** The distance between the orb and the edges of the usable part of a display. */
const MARGIN = 16
/** The window's size in an earlier version, which stored the place of its corner. */
const LEGACY_WINDOW_SIZE = 480
const FORMAT = 2

export const windowSize = (scale: number): Size => ({
  width: Math.round(CONSOLE_W * scale),
  height: Math.round(CONSOLE_H * scale),
})

/** Half the side of the square that the orb is drawn in. */
export const orbHalf = ({ width, height }: Size): number =>
  Math.round((ORB_CANVAS_SIZE / 2) * Math.min(width / CONSOLE_W, height / CONSOLE_H))

export const centreOf = ({ x, y, width, height }: ScreenRect): ScreenPoint => ({
  x: Math.round(x + width / 2),
  y: Math.round(y + height / 2),
})

/** Where the orb is at first: in the middle of the lower edge. */
export const defaultPlace = (area: ScreenRect, { width, height }: Size): ScreenPoint => ({
  x: area.x + Math.round((area.width - width) / 2),
  y: area.y + area.height - height - MARGIN,
})

/** The place that was stored, if it is still on one of the displays. */
export function storedPlace(
  stored: string | null,
  { width, height }: Size,
  areas: readonly ScreenRect[],
): ScreenPoint | null {
  const centre = storedCentre(stored)
  if (!centre || !areas.some(area => contains(area, centre))) return null
  return { x: Math.round(centre.x - width / 2), y: Math.round(centre.y - height / 2) }
}

function storedCentre(stored: string | null): ScreenPoint | null {
  if (!stored) return null
  try {
    const { x, y, v } = JSON.parse(stored)
    const half = v === FORMAT ? 0 : LEGACY_WINDOW_SIZE / 2
    return { x: x + half, y: y + half }
  } catch {
    return null
  }
}

export const toStore = ({ x, y }: ScreenPoint, displayId: number): string =>
  JSON.stringify({ x, y, v: FORMAT, screen_id: displayId })

export const contains = ({ x, y, width, height }: ScreenRect, point: ScreenPoint): boolean =>
  point.x >= x && point.x < x + width && point.y >= y && point.y < y + height

/** The places that bring the orb itself into the corners. Its window then reaches past the edges. */
export function corners(area: ScreenRect, size: Size): ScreenPoint[] {
  const half = orbHalf(size)
  const left = area.x + MARGIN + half - Math.round(size.width / 2)
  const right = area.x + area.width - MARGIN - half - Math.round(size.width / 2)
  const top = area.y + MARGIN + half - Math.round(size.height / 2)
  const bottom = area.y + area.height - MARGIN - half - Math.round(size.height / 2)
  return [top, bottom].flatMap(y => [left, right].map(x => ({ x, y })))
}

export const distance = (a: ScreenPoint, b: ScreenPoint): number => Math.hypot(a.x - b.x, a.y - b.y)

/** Moves a window into an area. If it is larger than that, it begins where the area does. */
export const movedWithin = (
  area: ScreenRect,
  { x, y }: ScreenPoint,
  { width, height }: Size,
): ScreenPoint => ({
  x: Math.min(Math.max(x, area.x), area.x + Math.max(0, area.width - width)),
  y: Math.min(Math.max(y, area.y), area.y + Math.max(0, area.height - height)),
})
