import { setTimeout as sleep } from 'node:timers/promises'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { silenceLimit } from '../../../models/asking/index.ts'
import { fetchRecord, fetchWhole, googleAddress, type Order, readRecord } from '../vendors.ts'
import type { Film } from './index.ts'
import { POLL_SECONDS, pollInterval } from './pause.ts'
import { type VideoResponse, videoOf } from './result.ts'

/** So often the vendor may answer that it isn't done: for ten minutes. */
const ANSWERS = 60
/** Without a connection nobody knows whether it is, and it is asked for longer: for an hour. */
const POLLS = 360
const LONGEST_QUESTION_MS = 30_000

interface Operation {
  readonly name?: string
  readonly done?: boolean
  readonly error?: { readonly message?: string }
  readonly response?: VideoResponse
}

/** Hands a job in, and asks for its state until it is done. */
export async function filmAsJob(
  order: Order,
  { prompt, durationSeconds, aspectRatio, picture }: Film,
  onProgress: (message: string) => void,
): Promise<Buffer> {
  const { apiKey, model, signal } = order
  const service = `Google AI (${model})`
  onProgress(`Submitting video generation job via ${model}...`)
  const image = picture && { bytesBase64Encoded: picture.data, mimeType: picture.mimeType }
  const { name } = await fetchRecord<Operation>(googleAddress(`models/${model}:predictLongRunning`, apiKey), {
    service,
    signal,
    json: { instances: [{ prompt, image }], parameters: { durationSeconds, aspectRatio, sampleCount: 1 } },
  })
  if (!name) throw new ExplainedError(`${service} took the job and gave it no name. Try again.`)

  onProgress('Video generation in progress...')
  const asking = { service, signal, timeoutMs: Math.min(silenceLimit(), LONGEST_QUESTION_MS) }
  let answers = 0
  for (let poll = 1; poll <= POLLS && answers < ANSWERS; poll++) {
    await sleep(pollInterval(), undefined, { signal })
    onProgress(`Generating video... ${clock(poll * POLL_SECONDS)} elapsed`)
    // It goes on being made, and is paid for, however often nobody is reached.
    const answer = await fetchWhole(googleAddress(name, apiKey), asking).catch(error => {
      signal?.throwIfAborted()
      console.warn(`[Media] ${service} could not be asked how far it is:`, error)
    })
    if (answer) answers++
    if (answer?.status !== 200) continue
    const { done, error, response = {} } = readRecord<Operation>(service, answer.body)
    if (error) throw new ExplainedError(`${service} made no video: ${error.message ?? 'it gave no reason'}`)
    if (done) return videoOf(response, order, onProgress)
  }
  throw new ExplainedError(
    answers < ANSWERS
      ? `${service} could not be reached for the video for an hour. Try again later.`
      : `${service} was not done after 10 minutes. Try again later.`,
  )
}

const clock = (seconds: number) => `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
