import { execFile } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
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
    const { stdout } = await promisify(execFile)(process.execPath, [camera, ...order.map(String)], {
      encoding: 'buffer',
      maxBuffer: 500_000_000,
      timeout: 10_000,
    })
    return { width: stdout.readUInt32BE(0), height: stdout.readUInt32BE(4), data: stdout.subarray(8) }
  } catch {
    // This is a plain text and no error, as in Electron.
    throw 'Failed to get sources.'
  }
}
