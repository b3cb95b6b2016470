import type { CallToStop } from '../../../../contract/index.ts'
import { createValue } from '../../lib/value.ts'

const SLOW_MS = 10_000
const SLOW =
  'It takes long to turn what you said into text. Nothing is lost, and it goes on. To send nothing, press Stop beside the message field.'

/** The part of the page that gets the words of a recording. */
export interface Ears {
  /**
   * Sends what the user has said. With `isUnheard`, they went on speaking before they heard anything of the last reply.
   */
  say(text: string, isUnheard?: boolean): void
  /** Ends what is under way, since the user has said so. */
  stop(call: CallToStop): void
  /** Shows the user why nothing was sent; null removes that. */
  tell(notice: string | null): void
}

/** The number of recordings that are being turned into text. */
export const inTranscription = createValue(0)

/** A spoken message that couldn't be sent. */
interface Unsent {
  /** The beginning of its text, if that is known. */
  readonly said?: string
  /** The recordings for the rest of it. */
  readonly recordings: readonly Blob[]
  readonly ears: Ears
}

/** Spoken messages that aren't all text yet. The user can send them again or cancel them. */
export const unsent = createValue<readonly Unsent[]>([])

export const keepUnsent = (message: Unsent): void => unsent.set([...unsent.get(), message])

/** Shows a message in the cockpit, too. It has no button for sending speech again, so it says where there is one. */
export const tellCockpit = (notice: string | null): void =>
  window.tavik.voice.notice(
    notice && unsent.get().length > 0 ? `${notice} What you said waits in the main window.` : notice,
  )

let wanted = new AbortController()

/** A signal that is aborted when the user cancels everything that was recorded until now. */
export const whileWanted = (): AbortSignal => wanted.signal

/** Cancels everything that was recorded until now. */
export function dropRecordings(): void {
  wanted.abort()
  wanted = new AbortController()
  window.tavik.voice.dropSpeech()
}

/** Does a part of the work between a recording and its text. Null if the recording was cancelled. */
export async function unlessDropped<T>(signal: AbortSignal, work: () => Promise<T>): Promise<T | null> {
  if (signal.aborted) return null
  const { promise: dropped, resolve } = Promise.withResolvers<null>()
  const drop = () => resolve(null)
  signal.addEventListener('abort', drop)
  inTranscription.set(inTranscription.get() + 1)
  try {
    return await Promise.race([work(), dropped])
  } finally {
    signal.removeEventListener('abort', drop)
    inTranscription.set(inTranscription.get() - 1)
  }
}

/** The words of a recording; null if it was cancelled. */
export async function transcribeRecording(
  recording: Blob,
  signal: AbortSignal,
  tell: Ears['tell'],
): Promise<string | null> {
  let isSlow = false
  const timer = setTimeout(() => {
    isSlow = true
    tell(SLOW)
  }, SLOW_MS)
  try {
    return await unlessDropped(signal, async () => {
      const audio = await inBase64(recording)
      // Checked again right before the recording is sent, since a long one has taken a while until here.
      if (signal.aborted) return null
      const answer = await window.tavik.voice.stt(audio, recording.type)
      if (!answer.success) throw new Error(answer.error)
      return answer.transcript
    })
  } finally {
    clearTimeout(timer)
    if (isSlow) tell(null)
  }
}

const inBase64 = (recording: Blob) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    reader.onerror = () => reject(reader.error)
    reader.onload = () => resolve(`${reader.result}`.replace(/^.*?;base64,/, ''))
    reader.readAsDataURL(recording)
  })

/** Sends the messages that have failed, in the order in which they were said. If one fails again, it is kept. */
export async function sendUnsent(): Promise<void> {
  const signal = AbortSignal.any([whileWanted(), sending.signal])
  while (!signal.aborted) {
    const [first] = unsent.get()
    if (!first) return
    const { said, recordings, ears } = first
    const words = [said]
    for (const recording of recordings)
      words.push((await transcribeRecording(recording, signal, ears.tell)) ?? '')
    if (signal.aborted) return
    unsent.set(unsent.get().filter(each => each !== first))
    const text = words.filter(Boolean).join(' ')
    if (text) ears.say(text)
  }
}

let sending = new AbortController()

export function forgetUnsent(): void {
  sending.abort()
  sending = new AbortController()
  unsent.set([])
}
