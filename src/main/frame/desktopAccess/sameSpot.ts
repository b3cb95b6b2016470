import { nativeImage } from 'electron'
import type { ScreenPoint, ScreenRect } from '../../../contract/index.ts'

/**
 * The size of what is compared at the point, which is that of a usual button. Its surroundings are compared in pieces
 * that hold about a word each.
 */
const SPOT = { width: 64, height: 26 }
const PIECE = { width: 32, height: 16 }
/**
 * How many rows of pieces are compared above the point and below it. In a list, each row may have the same button, so
 * what is beside it counts, too.
 */
const ROWS_AROUND = 5
/** How much of the surroundings may have changed. More doesn't change by itself. */
const MOST_CHANGED = 0.3

/** How much lighter or darker than its neighbour a dot has to be for people to see it. */
const VISIBLE = 40
/** The fewest different dots that count. Nobody could read something smaller. */
const FEWEST = 8
/** How many edges may differ. After a change of colours, letters have so many of them elsewhere. */
const MOST_BLURRED = 0.25
/** The width of a text cursor and the height of a line under a link. A difference of this size doesn't count. */
const CURSOR = 3
const UNDERLINE = 2

/** How many pieces of a window may show other words than before: a clock, or whether somebody is there. */
const MOST_REPLACED = 2

interface Pixels {
  /** The lightness of a dot, from 0 to 255. Outside of the picture, all is black. */
  readonly lightnessAt: (column: number, row: number) => number
  /** The dots of a line, as they are. */
  readonly line: (row: number, from: number, length: number) => Uint8Array
}

function pixelsIn(b64: string): Pixels {
  const image = nativeImage.createFromBuffer(Buffer.from(b64, 'base64'))
  const { width } = image.getSize()
  // Each dot has four bytes: blue, green, red and alpha.
  const pixels = image.toBitmap()
  return {
    lightnessAt(column, row) {
      const at = 4 * (row * width + column)
      if (column < 0 || column >= width || at < 0) return 0
      return 0.1 * (pixels[at] ?? 0) + 0.6 * (pixels[at + 1] ?? 0) + 0.3 * (pixels[at + 2] ?? 0)
    },
    line: (row, from, length) => pixels.subarray(4 * (row * width + from), 4 * (row * width + from + length)),
  }
}

/**
 * Whether two pictures show the same thing at a point, and much the same around it in the same window. Other colours, a
 * text cursor and what moves nearby make no difference. `meanwhile` is a picture taken between the two: what has
 * changed since then moves all the time, and doesn't count.
 */
export function isSameSpot(
  before: string,
  after: string,
  { x, y }: ScreenPoint,
  window: ScreenRect,
  meanwhile = after,
): boolean {
  if (before === after) return true
  const [old, now] = [pixelsIn(before), pixelsIn(after)]
  const between = meanwhile === after ? now : pixelsIn(meanwhile)
  const isOther = (area: ScreenRect) => differs(old, now, area) && !differs(between, now, area)
  if (isOther({ ...SPOT, x: x - SPOT.width / 2, y: y - SPOT.height / 2 })) return false
  const around = piecesAround(y, window).filter(area => [old, now].some(each => !isEmpty(each, area)))
  return around.filter(isOther).length <= around.length * MOST_CHANGED
}

/**
 * Whether a window shows much the same in two pictures. What has only been added doesn't count, such as a note, a message
 * or what is being written. `meanwhile` is as above.
 */
export function isSameWindow(before: string, after: string, window: ScreenRect, meanwhile = after): boolean {
  if (before === after) return true
  const [old, now] = [pixelsIn(before), pixelsIn(after)]
  const between = meanwhile === after ? now : pixelsIn(meanwhile)
  const replaced = piecesOf(window).filter(
    area =>
      !isIdentical(old, now, area) &&
      !isEmpty(old, area) &&
      differs(old, now, area) &&
      !differs(between, now, area),
  )
  return replaced.length <= MOST_REPLACED
}

function piecesOf(window: ScreenRect): ScreenRect[] {
  const columns = Math.floor(window.width / PIECE.width)
  return Array.from({ length: columns * Math.floor(window.height / PIECE.height) }, (_, index) => ({
    ...PIECE,
    x: Math.round(window.x) + (index % columns) * PIECE.width,
    y: Math.round(window.y) + Math.floor(index / columns) * PIECE.height,
  }))
}

/** Most of a window is. Telling that first spares the long look at its shapes. */
const isIdentical = (one: Pixels, other: Pixels, { x, y, width, height }: ScreenRect) =>
  Array.from({ length: height }, (_, row) => y + row).every(
    row => Buffer.compare(one.line(row, x, width), other.line(row, x, width)) === 0,
  )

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

/** Where an area has edges of letters and signs. They stay when its colours change. */
function shapesIn({ lightnessAt }: Pixels, { x, y, width, height }: ScreenRect): boolean[] {
  return Array.from({ length: width * height }, (_, place) => {
    const [column, row] = [Math.round(x) + (place % width), Math.round(y) + Math.floor(place / width)]
    return Math.abs(lightnessAt(column, row) - lightnessAt(column + 1, row)) > VISIBLE
  })
}
