import { crc32, deflateSync, inflateSync } from 'node:zlib'

/** A picture in memory. A pixel is blue, green, red, and alpha where it has four bytes. */
export interface ScreenBitmap {
  readonly width: number
  readonly height: number
  /** Of one row, which may be longer than its pixels. */
  readonly byteWidth: number
  readonly bytesPerPixel: number
  readonly image: Uint8Array
}

const SIGNATURE = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10])
const TRUECOLOUR_WITH_ALPHA = 6

export function bitmapToPNG(bitmap: ScreenBitmap): Buffer {
  const header = Buffer.alloc(13)
  header.writeUInt32BE(bitmap.width, 0)
  header.writeUInt32BE(bitmap.height, 4)
  header[8] = 8
  header[9] = TRUECOLOUR_WITH_ALPHA
  return Buffer.concat([
    SIGNATURE,
    makeChunk('IHDR', header),
    makeChunk('IDAT', deflateSync(rawImage(bitmap))),
    makeChunk('IEND', Buffer.alloc(0)),
  ])
}

/** Each row begins with the number of its filter: none. */
export function rawImage({ width, height, byteWidth, bytesPerPixel, image }: ScreenBitmap): Buffer {
  const raw = Buffer.alloc(height * (1 + 4 * width))
  let to = 0
  for (let row = 0; row < height; row++) {
    to++
    for (let from = row * byteWidth, end = from + width * bytesPerPixel; from < end; from += bytesPerPixel) {
      raw[to++] = image[from + 2] as number
      raw[to++] = image[from + 1] as number
      raw[to++] = image[from] as number
      raw[to++] = bytesPerPixel >= 4 ? (image[from + 3] as number) : 255
    }
  }
  return raw
}

export interface Pixels {
  /** From 0 to 255; black outside of the picture. */
  readonly lightnessAt: (column: number, row: number) => number
}

/** Reads a picture that was written here, as Base64: a header of one size, then all rows in one chunk. */
export function pixelsIn(b64: string): Pixels {
  const png = Buffer.from(b64, 'base64')
  const width = png.readUInt32BE(16)
  const chunk = SIGNATURE.length + 12 + 13
  const rows = inflateSync(png.subarray(chunk + 8, chunk + 8 + png.readUInt32BE(chunk)))
  return {
    lightnessAt(column, row) {
      const at = row * (1 + 4 * width) + 1 + 4 * column
      if (column < 0 || column >= width || at < 0) return 0
      return 0.3 * (rows[at] ?? 0) + 0.6 * (rows[at + 1] ?? 0) + 0.1 * (rows[at + 2] ?? 0)
    },
  }
}

function makeChunk(type: string, data: Buffer): Buffer {
  const named = Buffer.concat([Buffer.from(type, 'ascii'), data])
  const chunk = Buffer.alloc(named.length + 8)
  chunk.writeUInt32BE(data.length, 0)
  named.copy(chunk, 4)
  chunk.writeUInt32BE(crc32(named), named.length + 4)
  return chunk
}
