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
  const picture = new PNG({ width, height })
  // In the file, red comes first. The pixels given can be those of a picture that is still in use.
  for (let at = 0; at < data.length; at += 4) {
    picture.data[at] = data[at + 2] as number
    picture.data[at + 1] = data[at + 1] as number
    picture.data[at + 2] = data[at] as number
    picture.data[at + 3] = data[at + 3] as number
  }
  writeFileSync(path, PNG.sync.write(picture, { deflateLevel: 3, filterType: 0 }))
}
