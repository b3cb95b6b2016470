/*
 * Shrinks a bitmap by cutting it into a grid of blocks, one for each pixel of the result, and
 * averaging every byte of a pixel separately over its block. The result's rows have no filling,
 * whatever those of the source had.
 */
import type { ScreenBitmap } from './png.ts'

/** The picture at this width, each pixel the mean of those that it stands for. A smaller one stays as it is. */
export function scaledTo(width: number, bitmap: ScreenBitmap): ScreenBitmap {
  if (bitmap.width <= width) return bitmap
  const { bytesPerPixel, byteWidth, image } = bitmap
  const ratio = bitmap.width / width
  const height = Math.round(bitmap.height / ratio)
  const scaled = Buffer.alloc(width * height * bytesPerPixel)
  const columns = edges(width, bitmap.width)
  const rows = edges(height, bitmap.height)
  let to = 0
  for (let row = 0; row < height; row++) {
    const [top, bottom] = [rows[row] as number, rows[row + 1] as number]
    for (let column = 0; column < width; column++) {
      const left = (columns[column] as number) * bytesPerPixel
      const right = (columns[column + 1] as number) * bytesPerPixel
      // Pixels in the block, not bytes: left and right are byte offsets by now.
      const count = ((bottom - top) * (right - left)) / bytesPerPixel
      for (let part = 0; part < bytesPerPixel; part++) {
        let sum = 0
        // Steps by byteWidth, so bytes that fill up a row never enter the sum.
        for (let line = top * byteWidth; line < bottom * byteWidth; line += byteWidth) {
          for (let at = line + left + part; at < line + right; at += bytesPerPixel) sum += image[at] as number
        }
        scaled[to++] = Math.round(sum / count)
      }
    }
  }
  return { width, height, bytesPerPixel, byteWidth: width * bytesPerPixel, image: scaled }
}

/**
 * Neighbouring blocks share an edge, so no pixel is left out or counted twice: 5 columns on 2 give
 * 0, 3, 5, blocks of three and two.
 */
const edges = (count: number, length: number) =>
  Array.from({ length: count + 1 }, (_, index) => Math.round((index * length) / count))
