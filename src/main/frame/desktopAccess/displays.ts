import { type Display, screen } from 'electron'
import type { ScreenPoint, ScreenRect } from '../../../contract/index.ts'

export interface DisplayMap {
  /** The displays in the system's order. */
  readonly displays: readonly {
    readonly id: number
    readonly bounds: ScreenRect
    readonly scaleFactor: number
    readonly isPrimary: boolean
  }[]
  readonly primaryIndex: number
  readonly virtualBounds: {
    readonly minX: number
    readonly minY: number
    readonly maxX: number
    readonly maxY: number
  }
}

let map: DisplayMap | undefined

export function buildDisplayMap(
  all: readonly Pick<Display, 'id' | 'bounds' | 'scaleFactor'>[] = screen.getAllDisplays(),
  primaryId: number = screen.getPrimaryDisplay().id,
): DisplayMap {
  const displays = all.map(({ id, bounds, scaleFactor }) => {
    const { x, y, width, height } = bounds
    return { id, bounds: { x, y, width, height }, scaleFactor, isPrimary: id === primaryId }
  })
  const areas = displays.map(({ bounds }) => bounds)
  return {
    displays,
    primaryIndex: Math.max(
      0,
      displays.findIndex(({ isPrimary }) => isPrimary),
    ),
    virtualBounds: {
      minX: Math.min(...areas.map(({ x }) => x)),
      minY: Math.min(...areas.map(({ y }) => y)),
      maxX: Math.max(...areas.map(({ x, width }) => x + width)),
      maxY: Math.max(...areas.map(({ y, height }) => y + height)),
    },
  }
}

export function getDisplayMap(): DisplayMap {
  map ??= buildDisplayMap()
  return map
}

export function registerDisplayChangeListener(): void {
  const rebuild = () => {
    map = buildDisplayMap()
  }
  screen.on('display-added', rebuild)
  screen.on('display-removed', rebuild)
  screen.on('display-metrics-changed', rebuild)
  console.log('[DisplayTopology] registered display-change listener')
}

/**
 * Whether an area contains a point. Its left and top edges belong to it, the right and bottom ones to its neighbour.
 */
export const contains = ({ x, y, width, height }: ScreenRect, point: ScreenPoint): boolean =>
  point.x >= x && point.x < x + width && point.y >= y && point.y < y + height

export const centreOf = ({ x, y, width, height }: ScreenRect): ScreenPoint => ({
  x: x + width / 2,
  y: y + height / 2,
})

export const displayForPoint = (x: number, y: number, { displays } = getDisplayMap()) =>
  displays.find(({ bounds }) => contains(bounds, { x, y })) ?? null

/**
 * The number of a display in the system's tools for screenshots. They count from 1, beginning with the primary display;
 * -1 if there is none.
 */
export function displayIndexForId(id: number, { displays } = getDisplayMap()): number {
  const ordered = [...displays.filter(each => each.isPrimary), ...displays.filter(each => !each.isPrimary)]
  return ordered.findIndex(each => each.id === id) + 1 || -1
}

// Tools of Windows and X11 measure the desktop in pixels, and so does the pointer there. macOS has points everywhere.

export const toPixels = (point: ScreenPoint): ScreenPoint =>
  process.platform === 'darwin' ? point : screen.dipToScreenPoint(rounded(point))

export const toPoints = (point: ScreenPoint): ScreenPoint =>
  process.platform === 'darwin' ? point : screen.screenToDipPoint(point)

const rounded = ({ x, y }: ScreenPoint) => ({ x: Math.round(x), y: Math.round(y) })

/** An area of one display in the unit that the system's tools use. */
export function areaInPixels(area: ScreenRect): ScreenRect {
  if (process.platform === 'darwin') return area
  const scale = screen.getDisplayNearestPoint(rounded(centreOf(area))).scaleFactor
  const size = { width: Math.round(area.width * scale), height: Math.round(area.height * scale) }
  return { ...toPixels(area), ...size }
}
