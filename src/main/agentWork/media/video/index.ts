/*
 * Turns a video request into the bytes of a video made by one of Google's models. `filmWithGoogle`
 * fills in what the request leaves open, loads the picture and picks one of two ways by the
 * model's name. Both ways take the same `Film` and give back a buffer, so the caller needn't know
 * which one ran. The way without a job sends a single request, then takes the video out of the
 * answer or fetches it from the address found there.
 */
import { readFileSync, statSync } from 'node:fs'
import type { VideoRequest } from '../../../../contract/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { realPathInside } from '../../../frame/storage/index.ts'
import { whileAwake } from '../../../models/asking/index.ts'
import { ARTIFACTS_DIR } from '../../../records/artifacts/index.ts'
import { imageType, isValidVideoBuffer } from '../formats.ts'
import { fetchRecord, googleAddress, type Order } from '../vendors.ts'
import { filmAsJob } from './job.ts'
import { videoAt } from './result.ts'

/** What a video is made from, whoever makes it. */
export interface Film {
  readonly prompt: string
  readonly durationSeconds: number
  readonly aspectRatio: string
  readonly picture: { readonly mimeType: string; readonly data: string } | undefined
}

/** Makes a video. Google's older models need a job for that; the others send it as their answer. */
export function filmWithGoogle(
  order: Order,
  {
    instruction,
    prompt = instruction,
    sourceImagePath,
    durationSeconds = 8,
    aspectRatio = '16:9',
  }: VideoRequest,
  onProgress: (message: string) => void,
): Promise<Buffer> {
  // This runs before any promise exists, and the function isn't async: a bad path throws from the
  // call itself instead of rejecting.
  const picture = sourceImagePath ? readPicture(sourceImagePath) : undefined
  const film = { prompt, durationSeconds, aspectRatio, picture }
  const make = /veo/i.test(order.model) ? filmAsJob : filmAtOnce
  return whileAwake(() => make(order, film, onProgress))
}

/** Reads the picture to animate. A page can name any path, but only artifacts may leave this computer. */
function readPicture(path: string): Film['picture'] {
  const file = realPathInside(ARTIFACTS_DIR, path)
  // A folder inside the artifacts passes the first check, hence the second. From here on the
  // resolved path is read, not the one that was given.
  if (!file || !statSync(file).isFile()) throw new ExplainedError(`Image not found: ${path}`)
  const bytes = readFileSync(file)
  // The type is told from the bytes, so a wrong file extension does no harm.
  return { mimeType: imageType(bytes), data: bytes.toString('base64') }
}

interface Clip {
  readonly type?: string
  readonly data?: string
  readonly uri?: string
}

interface Interaction {
  /** Where some answers have the video. */
  readonly output_video?: Clip
  readonly steps?: readonly { readonly content?: readonly Clip[] }[]
}

async function filmAtOnce(
  order: Order,
  { prompt, durationSeconds, aspectRatio, picture }: Film,
  onProgress: (message: string) => void,
): Promise<Buffer> {
  const { apiKey, model, signal } = order
  onProgress(`Asking ${model} for the video. This can take some minutes...`)
  const service = `Google AI (${model})`
  const text = `${prompt}\n\nLength: ${durationSeconds} seconds. Aspect ratio: ${aspectRatio}.`
  const input = picture
    ? [
        { type: 'text', text },
        { type: 'image', data: picture.data, mime_type: picture.mimeType },
      ]
    : text
  // Other shapes, which are refused here, are told in the text alone.
  const shape = ['16:9', '9:16'].includes(aspectRatio) && { aspect_ratio: aspectRatio }
  // With `1:1`, `shape` is false and spreads to nothing, so the JSON has no `aspect_ratio` at all.
  const { steps = [], output_video } = await fetchRecord<Interaction>(googleAddress('interactions', apiKey), {
    service,
    signal,
    json: { model, input, response_format: { type: 'video', duration: `${durationSeconds}s`, ...shape } },
  })
  // Without `output_video`, the clips of all steps are put in one row and the last one marked as
  // video counts.
  const clip =
    output_video ?? steps.flatMap(({ content = [] }) => content).findLast(({ type }) => type === 'video')
  // Data in the answer goes first; the address is used only if there is none.
  if (clip?.uri && !clip.data) return videoAt(clip.uri, order, onProgress)
  // Decoding base64 doesn't throw on junk, and a missing clip gives an empty buffer, so the check
  // of the bytes has to catch both.
  const video = Buffer.from(clip?.data ?? '', 'base64')
  if (isValidVideoBuffer(video)) return video
  throw new ExplainedError(
    `${service} sent no video (${video.length} bytes). Try again, or word it differently.`,
  )
}
