import { writeFileSync } from 'node:fs'
import { PNG } from 'pngjs'

interface Picture {
  readonly path: string
  readonly width: number
  readonly height: number
  /** Four bytes for each pixel: blue, green, red and alpha. */
  readonly data: Uint8Array
}

/** Writes a picture as a PNG file. */
export function writePicture({ path, width, height, data }: Picture): void {
  // In the file, red comes first.
  for (let at = 0; at < data.length; at += 4) {
    const blue = data[at] as number
    data[at] = data[at + 2] as number
    data[at + 2] = blue
  }
  const picture = Object.assign(new PNG(), {
    width,
    height,
    data: Buffer.from(data.buffer, data.byteOffset, data.byteLength),
  })
  writeFileSync(path, PNG.sync.write(picture, { deflateLevel: 3, filterType: 0 }))
}
