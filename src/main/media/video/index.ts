import { setTimeout as sleep } from 'node:timers/promises'
import { address } from '../../addresses/index.ts'
import { ExplainedError } from '../../errors/index.ts'
import { googleAddress, VERSIONS, type Version } from '../google.ts'
import { httpsRequest, readJson, type VendorAnswer } from '../httpsRequest.ts'
import { resultOf, type VideoGenResult } from '../results.ts'
import { findVideoModel, type ModelChoice } from './models.ts'
import { type VideoResponse, videoOf } from './result.ts'
import { readSourceImage } from './sourceImage.ts'

export interface VideoOptions {
  readonly prompt: string
  /** The path of the picture that is to move; it has to be an artifact. */
  readonly imageUrl?: string
  readonly durationSeconds?: number
  readonly aspectRatio?: string
}

type OnProgress = (message: string) => void

const POLLS = 60
const POLL_SECONDS = 10
const pollInterval = () => Number(process.env.DUVEVOV_VIDEO_POLL_MS) || POLL_SECONDS * 1000

/** Google works on a video for minutes: the job is handed in, then asked after until it is done. */
export function generateVideoWithVeo(
  apiKey: string,
  { prompt, imageUrl, durationSeconds = 8, aspectRatio = '16:9' }: VideoOptions,
  onProgress: OnProgress,
): Promise<VideoGenResult> {
  return resultOf('Google video', async () => {
    onProgress('Discovering available video models...')
    const model = await findVideoModel(apiKey)
    if (!model) {
      throw new ExplainedError(
        'No video generation model found. Veo access requires approval from Google — ' +
          `visit ${address('google-video-access')} to request access.`,
      )
    }
    onProgress(`Submitting video generation job via ${model.modelId}...`)
    const image = imageUrl ? [{ inlineData: readSourceImage(imageUrl) }] : []
    const forms: unknown[] = [
      {
        contents: [{ parts: [{ text: prompt }, ...image] }],
        generationConfig: { responseModalities: ['video'], durationSeconds, aspectRatio },
      },
    ]
    // The other form has no place for a picture, and a video without the user's picture isn't what was asked for.
    if (!imageUrl) {
      forms.push({ instances: [{ prompt }], parameters: { durationSeconds, aspectRatio, sampleCount: 1 } })
    }
    const { version, operation } = await submit(apiKey, model, forms)
    onProgress('Video generation in progress...')
    const response = await finished(apiKey, version, operation, onProgress)
    const videoBuffer = await videoOf(response, apiKey, onProgress)
    return { videoBuffer, provider: 'google', model: model.modelId, durationSeconds }
  })
}

/** Hands the job in, in the first form and to the first version that takes it. */
async function submit(apiKey: string, { modelId, method }: ModelChoice, forms: readonly unknown[]) {
  let refused: VendorAnswer | undefined
  for (const json of forms) {
    for (const version of VERSIONS) {
      const answer = await httpsRequest(googleAddress(version, `${modelId}:${method}`, apiKey), { json })
      if (answer.status !== 200) {
        refused = answer
        continue
      }
      const { name } = readJson<{ name?: string }>('Google', answer)
      if (!name) throw new ExplainedError('No operation name returned from Veo API')
      return { version, operation: name }
    }
  }
  throw new ExplainedError(reasonOf(refused))
}

function reasonOf(refused: VendorAnswer | undefined): string {
  const otherwise = `Veo API error: ${refused?.status}`
  try {
    return JSON.parse(String(refused?.body)).error.message || otherwise
  } catch {
    return otherwise
  }
}

interface Operation {
  readonly done?: boolean
  readonly error?: { readonly message?: string }
  readonly response?: VideoResponse
}

async function finished(
  apiKey: string,
  version: Version,
  operation: string,
  onProgress: OnProgress,
): Promise<VideoResponse> {
  const url = googleAddress(version, operation, apiKey)
  for (let poll = 1; poll <= POLLS; poll++) {
    await sleep(pollInterval())
    onProgress(`Generating video... ${clock(poll * POLL_SECONDS)} elapsed`)
    const answer = await httpsRequest(url, { headers: { 'content-type': 'application/json' } })
    if (answer.status !== 200) continue
    const { done, error, response = {} } = readJson<Operation>('Google', answer)
    if (error) throw new ExplainedError(error.message || 'Veo generation failed')
    if (done) return response
  }
  throw new ExplainedError('Video generation timed out after 10 minutes')
}

const clock = (seconds: number) => `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
