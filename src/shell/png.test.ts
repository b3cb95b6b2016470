/*
 * Checks the conversion between bitmaps and PNG files, and the scaling of bitmaps. One test writes
 * a picture, looks into the raw file, then reads it back. Another reads hand-built greyscale
 * files, whose rows use filters that `toPNG` doesn't write here.
 */
import { deflateSync, inflateSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { fromPNG, toPNG } from './png.ts'
import { scaledTo } from './scale.ts'

/** A PNG file with one byte for each pixel. Each row begins with the number of its filter. */
function grey(width: number, rows: readonly (readonly number[])[]): Buffer {
  const header = toPNG({ width, height: rows.length, data: Buffer.alloc(width * rows.length * 4) })
  // Byte 25 of a PNG file is the colour type, and 0 means greyscale. The checksums no longer fit
  // after this, which `fromPNG` tolerates because it reads with `checkCRC: false`.
  header[25] = 0
  const packed = deflateSync(Buffer.from(rows.flat()))
  const length = Buffer.alloc(4)
  length.writeUInt32BE(packed.length)
  return Buffer.concat([
    header.subarray(0, 33),
    length,
    Buffer.from('IDAT'),
    packed,
    Buffer.alloc(4),
    header.subarray(-12),
  ])
}

test('a picture becomes a PNG file, and the same picture again', () => {
  const bitmap = { width: 1, height: 2, data: Buffer.from([10, 20, 30, 40, 1, 2, 3, 255]) }
  const png = toPNG(bitmap)
  expect(png.subarray(0, 8).toString('latin1')).toBe('\x89PNG\r\n\x1a\n')
  // The data's length is at 33, its bytes begin at 41. Each row is filter 0, then red first: 10,
  // 20, 30 becomes 30, 20, 10.
  expect([...inflateSync(png.subarray(41, 41 + png.readUInt32BE(33)))]).toEqual([
    ...[0, 30, 20, 10, 40],
    ...[0, 3, 2, 1, 255],
  ])
  expect(png.subarray(-4).toString('hex')).toBe('ae426082')
  expect(fromPNG(png)).toEqual(bitmap)
})

test('files that others write are read, whatever their rows are compared with', () => {
  // Filters 0 to 4 in turn. The last byte wraps: 251 + 30 = 281, which is 25 modulo 256.
  const rows = [
    [0, 10, 20, 30],
    [1, 5, 10, 5],
    [2, 1, 1, 2],
    [3, 10, 6, 9],
    [4, 7, 10, 251],
  ]
  const read = fromPNG(grey(3, rows))?.data.filter((_part, index) => index % 4 === 0)
  expect([...(read ?? [])]).toEqual([10, 20, 30, 5, 15, 20, 6, 16, 22, 13, 20, 30, 20, 30, 25])
})

test('a wide picture is made smaller by the mean of its pixels', () => {
  // The left half averages 0, 100, 0, 100 to 50, the right one 200, 200, 200, 100 to 175.
  const data = Buffer.from([0, 100, 200, 200, 0, 100, 200, 100].flatMap(value => [value, 0, value, 255]))
  const wide = { width: 4, height: 2, data }
  expect([...scaledTo({ width: 2, height: 1 }, wide).data]).toEqual([50, 0, 50, 255, 175, 0, 175, 255])
})
