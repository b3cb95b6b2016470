/*
 * Checks the PNG writer byte by byte and the scaler by its means, on pictures small enough to be
 * worked out by hand.
 */
import { inflateSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { bitmapToPNG } from './png.ts'
import { scaledTo } from './scale.ts'

const bitmap = (
  width: number,
  bytesPerPixel: number,
  image: readonly number[],
  byteWidth = width * bytesPerPixel,
) => ({
  width,
  height: image.length / byteWidth,
  byteWidth,
  bytesPerPixel,
  image: Uint8Array.from(image),
})

// Each expected row is a 0 for the filter, then red, green, blue and alpha, with 255 where the
// picture has none. The 9s fill up the longer rows and must not turn up.
test.each([
  ['four bytes', bitmap(1, 4, [10, 20, 30, 40]), [0, 30, 20, 10, 40]],
  ['three bytes', bitmap(1, 3, [10, 20, 30]), [0, 30, 20, 10, 255]],
  ['longer rows', bitmap(1, 3, [1, 2, 3, 9, 4, 5, 6, 9], 4), [0, 3, 2, 1, 255, 0, 6, 5, 4, 255]],
])('a picture of %s a pixel becomes a PNG file', (_what, picture, raw) => {
  const file = bitmapToPNG(picture)
  expect(file.subarray(0, 8).toString('latin1')).toBe('\x89PNG\r\n\x1a\n')
  expect([file.readUInt32BE(16), file.readUInt32BE(20), file[25]]).toEqual([1, picture.height, 6])
  // The signature's 8 bytes and the header chunk's 25 put the data chunk's length at 33 and its
  // content at 41.
  const length = file.readUInt32BE(33)
  expect([...inflateSync(file.subarray(41, 41 + length))]).toEqual(raw)
  expect(file.subarray(-4).toString('hex')).toBe('ae426082')
})

test('a wide picture is made smaller by the mean of its pixels', () => {
  const wide = bitmap(4, 1, [0, 100, 200, 200, 0, 100, 200, 100])
  // The left half is 0, 100, 0, 100, which makes 50; the right is 200, 200, 200, 100, which makes
  // 175.
  expect(scaledTo(2, wide)).toMatchObject({ width: 2, height: 1, image: Buffer.from([50, 175]) })
  expect(scaledTo(4, wide)).toBe(wide)
})
