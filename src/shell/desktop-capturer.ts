import { spawn } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import type { DesktopCapturer, DesktopCapturerSource } from 'electron'
import { platform } from './host.ts'
import { pictureOf } from './native-image.ts'
import type { Bitmap } from './png.ts'
import { screen } from './window/screen.ts'

/** Takes pictures of the only display that is known. A browser would ask the user first, so X11 is asked instead. */
export const desktopCapturer: Pick<DesktopCapturer, 'getSources'> = {
  async getSources({ types, thumbnailSize = { width: 150, height: 150 } }) {
    if (!types.includes('screen')) return []
    const { id, bounds, scaleFactor } = screen.getPrimaryDisplay()
    const area = [bounds.x, bounds.y, bounds.width, bounds.height].map(side => Math.round(side * scaleFactor))
    const thumbnail = pictureOf(await photograph([...area, thumbnailSize.width, thumbnailSize.height]))
    const source = { id: `screen:${id}:0`, name: 'Entire screen', display_id: String(id), thumbnail }
    return [source as unknown as DesktopCapturerSource]
  },
}

async function photograph(order: readonly number[]): Promise<Bitmap> {
  try {
    if (platform !== 'linux' || !process.env.DISPLAY) throw new Error('No display')
    const camera = fileURLToPath(new URL('camera.ts', import.meta.url))
    const { stdout } = spawn(process.execPath, [camera, ...order.map(String)], {
      stdio: ['ignore', 'pipe', 'ignore'],
      timeout: 10_000,
    })
    return await bitmapIn(stdout)
  } catch {
    // This is a plain text and no error, as in Electron.
    throw 'Failed to get sources.'
  }
}

/** Each piece is put in its place as it comes. To join those of a large screen at the end would hold everything up. */
async function bitmapIn(output: AsyncIterable<Buffer>): Promise<Bitmap> {
  let bitmap: Bitmap | undefined
  let filled = 0
  for await (const piece of output) {
    const header = bitmap ? 0 : 8
    bitmap ??= emptyBitmap(piece.readUInt32BE(0), piece.readUInt32BE(4))
    filled += piece.copy(bitmap.data, filled, header)
  }
  if (!bitmap || filled < bitmap.data.length) throw new Error('The picture is incomplete')
  return bitmap
}

function emptyBitmap(width: number, height: number): Bitmap {
  const size = width * height * 4
  // With a limit, the system gives it piece by piece, too, as it is filled.
  return { width, height, data: Buffer.from(new SharedArrayBuffer(size, { maxByteLength: size })) }
}
