import { readFileSync } from 'node:fs'
import type { nativeImage as electronNativeImage, NativeImage } from 'electron'
import { type Bitmap, fromPNG, toPNG } from './png.ts'
import { scaledTo } from './scale.ts'

export type Picture = Pick<NativeImage, 'toPNG' | 'toBitmap' | 'getSize' | 'isEmpty' | 'resize' | 'crop'>

const EMPTY: Bitmap = { width: 0, height: 0, data: Buffer.alloc(0) }

export const pictureOf = (bitmap: Bitmap): Picture =>
  picture(
    bitmap,
    () => bitmap,
    () => (bitmap.width === 0 ? Buffer.alloc(0) : toPNG(bitmap)),
  )

/**
 * Makes a picture of PNG data. Only the size is read, which stands at a fixed place, since most pictures are just
 * passed on.
 */
export function pictureFrom(png: Buffer): Picture {
  if (png.length < 24) return pictureOf(EMPTY)
  const size = { width: png.readUInt32BE(16), height: png.readUInt32BE(20) }
  let bitmap: Bitmap | undefined
  const read = () => {
    bitmap ??= fromPNG(png) ?? EMPTY
    return bitmap
  }
  return picture(size, read, () => png)
}

function picture(
  { width, height }: { readonly width: number; readonly height: number },
  bitmap: () => Bitmap,
  png: () => Buffer,
): Picture {
  return {
    toPNG: png,
    toBitmap() {
      const { data } = bitmap()
      // A whole screen lies in memory that threads share. A copy of it would hold every window up.
      return data.buffer instanceof SharedArrayBuffer ? data : Buffer.from(data)
    },
    getSize: () => ({ width, height }),
    isEmpty: () => width === 0,
    resize(wanted) {
      const wide = wanted.width ?? Math.round((width * (wanted.height ?? height)) / height)
      const high = wanted.height ?? Math.round((height * wide) / width)
      return pictureOf(scaledTo({ width: wide, height: high }, bitmap())) as NativeImage
    },
    crop: area => pictureOf(cropped(bitmap(), area)) as NativeImage,
  }
}

function cropped({ data, ...from }: Bitmap, { x, y, width, height }: Electron.Rectangle): Bitmap {
  if (x < 0 || y < 0 || x + width > from.width || y + height > from.height) return EMPTY
  const rows = Array.from({ length: height }, (_, row) => {
    const start = ((y + row) * from.width + x) * 4
    return data.subarray(start, start + width * 4)
  })
  return { width, height, data: Buffer.concat(rows) }
}

/** Data that can't be read as a picture gives an empty one. */
export const nativeImage: Pick<typeof electronNativeImage, 'createFromPath' | 'createFromBuffer'> = {
  createFromPath(path) {
    try {
      return nativeImage.createFromBuffer(readFileSync(path))
    } catch {
      return pictureOf(EMPTY) as NativeImage
    }
  },
  createFromBuffer: png => pictureOf(fromPNG(png) ?? EMPTY) as NativeImage,
}
