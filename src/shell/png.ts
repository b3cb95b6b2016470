import { crc32, deflateSync, inflateSync } from 'node:zlib'

/** A picture in memory. Each pixel has four bytes: blue, green, red and alpha. */
export interface Bitmap {
  readonly width: number
  readonly height: number
  readonly data: Buffer
}

const SIGNATURE = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10])
const TRUECOLOUR_WITH_ALPHA = 6
/**
 * By the number that the header has for the kind of colours. Palettes are missing, since none of our pictures has one.
 */
const BYTES_PER_PIXEL: Readonly<Record<number, number>> = { 0: 1, 2: 3, 4: 2, [TRUECOLOUR_WITH_ALPHA]: 4 }

export function toPNG({ width, height, data }: Bitmap): Buffer {
  const header = Buffer.alloc(13)
  header.writeUInt32BE(width, 0)
  header.writeUInt32BE(height, 4)
  header[8] = 8
  header[9] = TRUECOLOUR_WITH_ALPHA
  // Each row begins with the number of its filter, which is always 0 for none.
  const rows = Buffer.alloc(height * (1 + 4 * width))
  for (let row = 0, from = 0, to = 0; row < height; row++) {
    to++
    for (const end = from + 4 * width; from < end; from += 4, to += 4) {
      rows[to] = data[from + 2] as number
      rows[to + 1] = data[from + 1] as number
      rows[to + 2] = data[from] as number
      rows[to + 3] = data[from + 3] as number
    }
  }
  return Buffer.concat([
    SIGNATURE,
    makeChunk('IHDR', header),
    makeChunk('IDAT', deflateSync(rows, { level: 3 })),
    makeChunk('IEND', Buffer.alloc(0)),
  ])
}

function makeChunk(type: string, data: Buffer): Buffer {
  const named = Buffer.concat([Buffer.from(type, 'ascii'), data])
  const chunk = Buffer.alloc(named.length + 8)
  chunk.writeUInt32BE(data.length, 0)
  named.copy(chunk, 4)
  chunk.writeUInt32BE(crc32(named), named.length + 4)
  return chunk
}

/** Reads a PNG file. Undefined if it isn't one, or is of a kind that neither browsers nor screens produce. */
export function fromPNG(png: Buffer): Bitmap | undefined {
  if (!png.subarray(0, 8).equals(SIGNATURE) || png.length < 33) return undefined
  const [width, height] = [png.readUInt32BE(16), png.readUInt32BE(20)]
  const [depth, colours, , , interlaced] = png.subarray(24, 29)
  const size = BYTES_PER_PIXEL[colours ?? -1]
  if (!size || depth !== 8 || interlaced) return undefined
  const pieces: Buffer[] = []
  for (let at = 8; at + 8 <= png.length; ) {
    const length = png.readUInt32BE(at)
    if (png.toString('latin1', at + 4, at + 8) === 'IDAT') pieces.push(png.subarray(at + 8, at + 8 + length))
    at += length + 12
  }
  const pixels = unfiltered(inflateSync(Buffer.concat(pieces)), width * size, height, size)
  const isColoured = size >= 3
  const data = Buffer.alloc(width * height * 4, 255)
  for (let from = 0, to = 0; to < data.length; from += size, to += 4) {
    data[to] = pixels[from + (isColoured ? 2 : 0)] as number
    data[to + 1] = pixels[from + (isColoured ? 1 : 0)] as number
    data[to + 2] = pixels[from] as number
    if (size % 2 === 0) data[to + 3] = pixels[from + size - 1] as number
  }
  return { width, height, data }
}

/**
 * The rows without their filters. A row can contain only the differences from its neighbours to the left, above, or
 * both.
 */
function unfiltered(rows: Buffer, length: number, height: number, size: number): Buffer {
  const pixels = Buffer.alloc(length * height)
  for (let row = 0; row < height; row++) {
    const filter = rows[row * (length + 1)]
    const [from, to] = [row * (length + 1) + 1, row * length]
    if (filter === 0) {
      rows.copy(pixels, to, from, from + length)
      continue
    }
    for (let at = 0; at < length; at++) {
      const left = at < size ? 0 : (pixels[to + at - size] as number)
      const above = row === 0 ? 0 : (pixels[to + at - length] as number)
      const corner = at < size || row === 0 ? 0 : (pixels[to + at - length - size] as number)
      const guesses = [0, left, above, (left + above) >> 1, nearest(left, above, corner)]
      pixels[to + at] = (rows[from + at] as number) + (guesses[filter ?? 0] as number)
    }
  }
  return pixels
}

function nearest(left: number, above: number, corner: number): number {
  const [toLeft, toAbove] = [Math.abs(above - corner), Math.abs(left - corner)]
  const toCorner = Math.abs(left + above - 2 * corner)
  if (toLeft <= toAbove && toLeft <= toCorner) return left
  return toAbove <= toCorner ? above : corner
}
