import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { type Display, desktopCapturer, type NativeImage, screen, systemPreferences } from 'electron'
import type { ScreenPoint, ScreenRect } from '../../contract/index.ts'
import { ExplainedError, messageOf } from '../errors/index.ts'
import { atDesk } from './desk/index.ts'
import { areaInPixels, centreOf, displayIndexForId } from './displays.ts'
import { SCREEN_RECORDING } from './platforms.ts'
import { quoted, runPowerShell } from './powershell.ts'
import { captureScript } from './windows/scripts.ts'

/** The widest picture that a model gets; its coordinates are those of this picture. */
export const MODEL_SPACE_WIDTH = 1280
/** Models make larger pictures smaller without a word, and then they aim beside what they mean. */
const LONGEST_SIDE = 1568
const MOST_TILES = 1568
const TILE = 28
const SMALL_WIDTH = 160
/** Captures differ from the display by as many pixels at times. */
const MAX_DIFFERENCE = 2

/** How coordinates of the model's picture become points of the desktop. */
export interface CaptureTransform {
  /** The picture's width by the display's in pixels. */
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

interface ModelImage {
  readonly b64: string
  readonly w: number
  readonly h: number
}

type Mechanism = 'screencapture' | 'capture-sources'

/** Chosen with the first capture: a system that once gave poor pictures goes on doing so. */
let mechanism: Mechanism | undefined

/** The display that holds most of a window, as a model gets it. */
export async function captureForModel(windowBounds: ScreenRect): Promise<ModelCapture> {
  refuseBlindness()
  const started = performance.now()
  const { x, y } = centreOf(windowBounds)
  const display = screen.getDisplayNearestPoint({ x: Math.round(x), y: Math.round(y) })
  mechanism ??= await chooseMechanism(display)
  const grabbed = mechanism === 'capture-sources' ? await grabViaCaptureSources(display) : undefined
  const image = grabbed ? await toModelSpace(grabbed) : await screencaptureModelSpace(display)
  const physicalDims = physicalSize(display)
  return {
    screenshotB64: image.b64,
    transform: {
      ratio: image.w / physicalDims.width,
      scaleFactor: display.scaleFactor,
      displayOrigin: { x: display.bounds.x, y: display.bounds.y },
      modelSpaceDims: { width: image.w, height: image.h },
      physicalDims,
      mechanism,
    },
    latencyMs: performance.now() - started,
  }
}

/** One that was saved, small enough to be shown in a list. */
export const smallPicture = async (path: string): Promise<string> =>
  (await atDesk('shrink', { from: path, width: SMALL_WIDTH })).b64

/** Without the permission, macOS gives pictures of the bare desktop, and says nothing. */
export function refuseBlindness(): void {
  if (process.platform !== 'darwin' || systemPreferences.getMediaAccessStatus('screen') === 'granted') return
  throw new ExplainedError(`macOS doesn’t let DuvevOV see the screen. To change that, ${SCREEN_RECORDING}`)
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

async function chooseMechanism(display: Display): Promise<Mechanism> {
  const [isValid, note] = await validateCaptureSources(display).catch(
    error => [false, messageOf(error)] as const,
  )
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
  const sources = await desktopCapturer.getSources({
    types: ['screen'],
    thumbnailSize: physicalSize(display),
  })
  const isOnly = sources.length === 1 && screen.getAllDisplays().length === 1
  // Some systems don't say which display a source shows.
  const source =
    sources.find(each => each.display_id === String(display.id)) ?? (isOnly ? sources[0] : undefined)
  return source?.thumbnail.isEmpty() ? undefined : source?.thumbnail
}

/** The widest picture that models take as it is, of a display with so many pixels. */
export function modelWidth({ width, height }: { readonly width: number; readonly height: number }): number {
  const isTaken = (wide: number) => {
    const high = Math.round((height * wide) / width)
    return high <= LONGEST_SIDE && Math.ceil(wide / TILE) * Math.ceil(high / TILE) <= MOST_TILES
  }
  let widest = Math.min(MODEL_SPACE_WIDTH, width)
  while (!isTaken(widest)) widest--
  return widest
}

async function toModelSpace(image: NativeImage): Promise<ModelImage> {
  const { width, height } = image.getSize()
  const size = { width: modelWidth({ width, height }), height: 0 }
  size.height = Math.round((height * size.width) / width)
  const bitmap = image.resize({ ...size, quality: 'good' }).toBitmap()
  const from = { ...size, byteWidth: size.width * 4, bytesPerPixel: 4, image: bitmap }
  return atDesk('shrink', { from, width: size.width })
}

async function screencaptureModelSpace(display: Display): Promise<ModelImage> {
  const width = modelWidth(physicalSize(display))
  if (process.platform === 'linux') return atDesk('shrink', { from: areaInPixels(display.bounds), width })
  const path = join(tmpdir(), `cu_cap_${randomUUID()}.png`)
  try {
    await captureDisplay(display, path)
    return await atDesk('shrink', { from: path, width })
  } catch (cause) {
    throw new ExplainedError('The screen can’t be captured.', 'The screen can’t be captured. Try again.', {
      cause,
    })
  } finally {
    rmSync(path, { force: true })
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
  await runPowerShell(captureScript(x, y, quoted(path)), 15_000)
}
