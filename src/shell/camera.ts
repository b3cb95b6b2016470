import { createRequire } from 'node:module'
import { scaledTo } from './scale.ts'

// Prints a part of the screen in the wanted size: first its width and height, then its pixels. The library for this
// ends its process when the display is gone, so this is a program of its own.

const robot = createRequire(import.meta.url)('robotjs')
// Without this, the library first tries the display :0, which may be somebody else's.
robot.setXDisplayName(String(process.env.DISPLAY))

const [x = 0, y = 0, width = 0, height = 0, mostWide = 0, mostHigh = 0] = process.argv.slice(2).map(Number)
const whole: { width: number; height: number } = robot.getScreenSize()
const size = { width: Math.min(width, whole.width - x), height: Math.min(height, whole.height - y) }
const { image, byteWidth } = robot.screen.capture(x, y, size.width, size.height) as {
  readonly image: Buffer
  readonly byteWidth: number
}
const data = Buffer.alloc(size.width * size.height * 4)
for (let row = 0; row < size.height; row++) {
  image.copy(data, row * size.width * 4, row * byteWidth, row * byteWidth + size.width * 4)
}
// Where there is no window, the picture comes without alpha.
for (let at = 3; at < data.length; at += 4) data[at] = 255

const ratio = Math.min(1, mostWide / size.width, mostHigh / size.height)
const picture = scaledTo(
  { width: Math.round(size.width * ratio), height: Math.round(size.height * ratio) },
  { ...size, data },
)
const header = Buffer.alloc(8)
header.writeUInt32BE(picture.width, 0)
header.writeUInt32BE(picture.height, 4)
process.stdout.write(Buffer.concat([header, picture.data]))
