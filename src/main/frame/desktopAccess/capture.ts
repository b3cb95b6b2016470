import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { type Display, desktopCapturer, type NativeImage, nativeImage, screen } from 'electron'
import type { ScreenPoint, ScreenRect } from '../../../contract/index.ts'
import { ExplainedError, messageOf } from '../errors/index.ts'
import { workOnFiles } from '../fileWork/index.ts'
import { atDesk } from './desk/index.ts'
import { areaInPixels, centreOf, displayIndexForId } from './displays.ts'
import { withoutOwnWindows } from './ownWindowsAside.ts'
import { refuseBlindness } from './permissions.ts'
import { quotedForPowerShell, runPowerShell } from './powershell.ts'
import { captureScript } from './windows/scripts.ts'

/** The widest picture that a model gets. Its coordinates are those of this picture. */
export const MODEL_SPACE_WIDTH = 1280
/** Models shrink pictures above these limits without telling, and would then click beside what they mean. */
const LONGEST_SIDE = 1568
const MOST_TILES = 1568
const TILE = 28
const SMALL_WIDTH = 160
/** By how many pixels a capture may differ from the display's size. Some systems give such ones. */
const MAX_DIFFERENCE = 2

/** How coordinates of the model's picture become points of the desktop. */
export interface CaptureTransform {
  /** The picture's width, divided by the display's in pixels. */
  readonly ratio: number
  readonly scaleFactor: number
  readonly displayOrigin: ScreenPoint
  readonly modelSpaceDims: { readonly width: number; readonly height: number }
  readonly physicalDims: { readonly width: number; readonly height: number }
  readonly mechanism: Mechanism
}

export interface ModelCapture {
  readonly screenshotB64: string
  readonly transform: CaptureTransform
  readonly latencyMs: number
}

type Mechanism = 'screencapture' | 'capture-sources'

/**
 * How pictures are taken on this system, chosen with the first one. A system that has given a poor picture would go on
 * doing so.
 */
let mechanism: Mechanism | undefined

/** The display that holds most of a window, as a model gets it: without windows of our own. */
export function captureForModel(windowBounds: ScreenRect): Promise<ModelCapture> {
  const display = displayOf(windowBounds)
  return withoutOwnWindows(display.bounds, () => capture(display))
}

/** The same for the user's own recording, in which our windows may be seen. */
export const captureForUser = (windowBounds: ScreenRect): Promise<ModelCapture> =>
  capture(displayOf(windowBounds))

async function capture(display: Display): Promise<ModelCapture> {
  const started = performance.now()
  const image = toModelSpace(await grab(display))
  const modelSpaceDims = image.getSize()
  const physicalDims = physicalSize(display)
  return {
    screenshotB64: image.toPNG().toString('base64'),
    transform: {
      ratio: modelSpaceDims.width / physicalDims.width,
      scaleFactor: display.scaleFactor,
      displayOrigin: { x: display.bounds.x, y: display.bounds.y },
      modelSpaceDims,
      physicalDims,
      mechanism: mechanism ?? 'capture-sources',
    },
    latencyMs: performance.now() - started,
  }
}

/** Takes a picture of an area of one display, or of the whole first one, and writes it to a file if there is a path. */
export async function takePicture(region?: ScreenRect, path?: string) {
  const display = region ? displayOf(region) : screen.getPrimaryDisplay()
  const whole = await grab(display)
  const image = region ? partOf(whole, region, display) : whole
  // To encode a large screen takes longer than a window may wait.
  if (path) await workOnFiles('writePicture', { path, ...image.getSize(), data: image.toBitmap() })
  return { ...image.getSize(), bytesPerPixel: 4 }
}

/** A saved picture, small enough to be shown in a list. */
export async function smallPicture(path: string): Promise<string> {
  const image = nativeImage.createFromPath(path)
  if (image.isEmpty()) throw new Error(`No picture can be read from ${path}`)
  return image.resize({ width: SMALL_WIDTH, quality: 'good' }).toPNG().toString('base64')
}

function displayOf(area: ScreenRect): Display {
  const { x, y } = centreOf(area)
  return screen.getDisplayNearestPoint({ x: Math.round(x), y: Math.round(y) })
}

function partOf(image: NativeImage, region: ScreenRect, { bounds, scaleFactor }: Display): NativeImage {
  const { width, height } = image.getSize()
  const inside = (value: number, most: number) => Math.min(most, Math.max(0, Math.round(value * scaleFactor)))
  const left = inside(region.x - bounds.x, width)
  const top = inside(region.y - bounds.y, height)
  const right = inside(region.x - bounds.x + region.width, width)
  const bottom = inside(region.y - bounds.y + region.height, height)
  if (left < right && top < bottom)
    return image.crop({ x: left, y: top, width: right - left, height: bottom - top })
  throw new ExplainedError(`At ${region.x}, ${region.y} there is no display, so there is no picture of it.`)
}

export function modelToGlobal(x: number, y: number, { ratio, scaleFactor, displayOrigin }: CaptureTransform) {
  const scale = ratio * scaleFactor
  return { x: Math.round(displayOrigin.x + x / scale), y: Math.round(displayOrigin.y + y / scale) }
}

/** Where a part of the desktop lies in the model's picture. */
export function globalToModel(area: ScreenRect, transform: CaptureTransform): ScreenRect {
  const { ratio, scaleFactor, displayOrigin } = transform
  const scale = ratio * scaleFactor
  return {
    x: (area.x - displayOrigin.x) * scale,
    y: (area.y - displayOrigin.y) * scale,
    width: area.width * scale,
    height: area.height * scale,
  }
}

const physicalSize = ({ bounds, scaleFactor }: Display) => ({
  width: Math.round(bounds.width * scaleFactor),
  height: Math.round(bounds.height * scaleFactor),
})

/** A picture of a whole display, in the display's own pixels. */
async function grab(display: Display): Promise<NativeImage> {
  refuseBlindness()
  // This says what is wrong if there is no display, or one that can't be used.
  if (process.platform === 'linux') await atDesk('load', undefined)
  mechanism ??= await chooseMechanism(display)
  const image = mechanism === 'capture-sources' ? await grabViaCaptureSources(display) : undefined
  return image ?? grabByCommand(display)
}

async function chooseMechanism(display: Display): Promise<Mechanism> {
  // Linux has no other way to take one.
  if (process.platform === 'linux') return 'capture-sources'
  const [isValid, note] = await validateCaptureSources(display)
  const chosen = isValid ? 'capture-sources' : 'screencapture'
  console.log(`[CU:capture] mechanism=${chosen} — ${note}`)
  return chosen
}

async function validateCaptureSources(display: Display): Promise<readonly [boolean, string]> {
  const image = await grabViaCaptureSources(display)
  if (!image) return [false, `no source for display ${display.id}`]
  const [is, wanted] = [image.getSize(), physicalSize(display)]
  const sizes = `${is.width}×${is.height} for ${wanted.width}×${wanted.height}`
  const fits =
    Math.max(Math.abs(is.width - wanted.width), Math.abs(is.height - wanted.height)) <= MAX_DIFFERENCE
  return [fits, `display ${display.id} comes as ${sizes}`]
}

async function grabViaCaptureSources(display: Display): Promise<NativeImage | undefined> {
  const sources = await desktopCapturer
    .getSources({ types: ['screen'], thumbnailSize: physicalSize(display) })
    .catch(error => {
      console.warn(`[CU:capture] ${messageOf(error)}`)
      return []
    })
  const isOnly = sources.length === 1 && screen.getAllDisplays().length === 1
  // Some systems don't say which display a source shows. If there is only one, it must be that.
  const source =
    sources.find(each => each.display_id === String(display.id)) ?? (isOnly ? sources[0] : undefined)
  return source?.thumbnail.isEmpty() ? undefined : source?.thumbnail
}

/** The widest picture that models take as it is, for a display of this size. */
export function modelWidth({ width, height }: { readonly width: number; readonly height: number }): number {
  const isTaken = (wide: number) => {
    const high = Math.round((height * wide) / width)
    return high <= LONGEST_SIDE && Math.ceil(wide / TILE) * Math.ceil(high / TILE) <= MOST_TILES
  }
  let widest = Math.min(MODEL_SPACE_WIDTH, width)
  while (!isTaken(widest)) widest--
  return widest
}

function toModelSpace(image: NativeImage): NativeImage {
  const { width, height } = image.getSize()
  const wide = modelWidth({ width, height })
  return image.resize({ width: wide, height: Math.round((height * wide) / width), quality: 'good' })
}

async function grabByCommand(display: Display): Promise<NativeImage> {
  const path = join(tmpdir(), `cu_cap_${randomUUID()}.png`)
  try {
    await captureDisplay(display, path)
    const image = nativeImage.createFromPath(path)
    if (image.isEmpty()) throw new Error('The system gave no picture.')
    return image
  } catch (cause) {
    throw new ExplainedError('The screen can’t be captured.', 'The screen can’t be captured. Try again.', {
      cause,
    })
  } finally {
    // A virus scanner may have the file open. Only a recursive removal tries several times.
    rmSync(path, { recursive: true, force: true, maxRetries: 3 })
  }
}

async function captureDisplay({ id, bounds }: Display, path: string): Promise<void> {
  if (process.platform === 'darwin') {
    const args = ['-x', '-D', String(displayIndexForId(id)), path]
    await promisify(execFile)('screencapture', args, { timeout: 10_000, killSignal: 'SIGKILL' })
    return
  }
  if (process.platform !== 'win32') {
    throw new Error(`captureDisplay not implemented for platform: ${process.platform}`)
  }
  const { x, y } = areaInPixels(bounds)
  await runPowerShell(captureScript(x, y, quotedForPowerShell(path)), 15_000)
}
