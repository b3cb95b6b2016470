import { nativeImage } from 'electron'
import type { ScreenPoint, ScreenRect } from '../../contract/index.ts'

/** What is compared at the point: a usual button. The pieces in which its surroundings are hold about a word each. */
const SPOT = { width: 64, height: 26 }
const PIECE = { width: 32, height: 16 }
/** As many rows of pieces above the point and below it. A list may have the same button in each row. */
const ROWS_AROUND = 5
/** A larger part of the surroundings doesn't change by itself. */
const MOST_CHANGED = 0.3

/** How much lighter or darker than what lies beside it something is that people see. */
const VISIBLE = 40
/** Fewer dots are nothing that anybody could read. */
const FEWEST = 8
/** In other colours, letters have as many of their edges elsewhere. */
const MOST_BLURRED = 0.25
/** A cursor in a text is as wide, a line under a link as high. */
const CURSOR = 3
const UNDERLINE = 2

interface Pixels {
  /** From 0 to 255; black outside of the picture. */
  readonly lightnessAt: (column: number, row: number) => number
}

function pixelsIn(b64: string): Pixels {
  const image = nativeImage.createFromBuffer(Buffer.from(b64, 'base64'))
  const { width } = image.getSize()
  // Blue, green, red and alpha.
  const pixels = image.toBitmap()
  return {
    lightnessAt(column, row) {
      const at = 4 * (row * width + column)
      if (column < 0 || column >= width || at < 0) return 0
      return 0.1 * (pixels[at] ?? 0) + 0.6 * (pixels[at + 1] ?? 0) + 0.3 * (pixels[at + 2] ?? 0)
    },
  }
}

/**
 * Whether the same lies at a point of two pictures as models get them, and around it in the same window. Other colours,
 * a cursor and what moves beside it make no difference. With a picture from `meanwhile`, nothing counts that has changed
 * since: it moves all the time.
 */
export function isSameSpot(
  before: string,
  after: string,
  { x, y }: ScreenPoint,
  window: ScreenRect,
  meanwhile = after,
): boolean {
  const [old, now] = [pixelsIn(before), pixelsIn(after)]
  const between = meanwhile === after ? now : pixelsIn(meanwhile)
  const isOther = (area: ScreenRect) => differs(old, now, area) && !differs(between, now, area)
  if (isOther({ ...SPOT, x: x - SPOT.width / 2, y: y - SPOT.height / 2 })) return false
  const around = piecesAround(y, window).filter(area => [old, now].some(each => !isEmpty(each, area)))
  return around.filter(isOther).length <= around.length * MOST_CHANGED
}

function piecesAround(y: number, window: ScreenRect): ScreenRect[] {
  const columns = Math.floor(window.width / PIECE.width)
  return Array.from({ length: columns * (2 * ROWS_AROUND + 1) }, (_, index) => ({
    ...PIECE,
    x: window.x + (index % columns) * PIECE.width,
    y: y + (Math.floor(index / columns) - ROWS_AROUND - 0.5) * PIECE.height,
  })).filter(area => area.y >= window.y && area.y + area.height <= window.y + window.height)
}

function differs(one: Pixels, other: Pixels, area: ScreenRect): boolean {
  const [shapes, others] = [shapesIn(one, area), shapesIn(other, area)]
  const different = [...shapes.keys()].filter(place => shapes[place] !== others[place])
  const columns = new Set(different.map(place => place % area.width))
  const rows = new Set(different.map(place => Math.floor(place / area.width)))
  const all = [...shapes.keys()].filter(place => shapes[place] || others[place])
  const isMuch = different.length > Math.max(FEWEST, all.length * MOST_BLURRED)
  return isMuch && columns.size > CURSOR && rows.size > UNDERLINE
}

const isEmpty = (picture: Pixels, area: ScreenRect) =>
  shapesIn(picture, area).filter(isShape => isShape).length <= FEWEST

/** Where an area has the edges of letters and signs, which stay when its colours change. */
function shapesIn({ lightnessAt }: Pixels, { x, y, width, height }: ScreenRect): boolean[] {
  return Array.from({ length: width * height }, (_, place) => {
    const [column, row] = [Math.round(x) + (place % width), Math.round(y) + Math.floor(place / width)]
    return Math.abs(lightnessAt(column, row) - lightnessAt(column + 1, row)) > VISIBLE
  })
}
