import type { Bitmap } from './png.ts'

interface Size {
  readonly width: number
  readonly height: number
}

/** The picture in another size. Each new pixel is the mean of the old ones that it covers. */
export function scaledTo({ width, height }: Size, { data, ...from }: Bitmap): Bitmap {
  if (width === from.width && height === from.height) return { width, height, data }
  const scaled = Buffer.alloc(width * height * 4)
  const columns = edges(width, from.width)
  const rows = edges(height, from.height)
  let to = 0
  for (let row = 0; row < height; row++) {
    const [top, bottom] = sideAt(rows, row)
    for (let column = 0; column < width; column++) {
      const [left, right] = sideAt(columns, column)
      const count = (bottom - top) * (right - left)
      for (let part = 0; part < 4; part++) {
        let sum = 0
        for (let line = top; line < bottom; line++) {
          const end = (line * from.width + right) * 4
          for (let at = (line * from.width + left) * 4 + part; at < end; at += 4) sum += data[at] as number
        }
        scaled[to++] = Math.round(sum / count)
      }
    }
  }
  return { width, height, data: scaled }
}

const edges = (count: number, length: number) =>
  Array.from({ length: count + 1 }, (_, index) => Math.floor((index * length) / count))

/** The old pixels that a new one covers. If the new picture is larger, several cover the same one. */
function sideAt(all: readonly number[], index: number): readonly [from: number, to: number] {
  const from = all[index] as number
  return [from, Math.max(from + 1, all[index + 1] as number)]
}
