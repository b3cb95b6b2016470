import { PNG } from 'pngjs'

/** A picture in memory. Each pixel has four bytes: blue, green, red and alpha. */
export interface Bitmap {
  readonly width: number
  readonly height: number
  readonly data: Buffer
}

export const toPNG = ({ width, height, data }: Bitmap): Buffer =>
  PNG.sync.write(Object.assign(new PNG(), { width, height, data: otherWayRound(data) }), {
    deflateLevel: 3,
    filterType: 0,
  })

/** Reads a PNG file. Undefined if it isn't one. */
export function fromPNG(png: Buffer): Bitmap | undefined {
  try {
    const { width, height, data } = PNG.sync.read(png, { checkCRC: false })
    return { width, height, data: otherWayRound(data) }
  } catch {
    return undefined
  }
}

/** In files, red comes first. */
function otherWayRound(pixels: Buffer): Buffer {
  const turned = Buffer.from(pixels)
  for (let at = 0; at < turned.length; at += 4) {
    turned[at] = pixels[at + 2] as number
    turned[at + 2] = pixels[at] as number
  }
  return turned
}
