import type { CallToStop } from '../../../../contract/index.ts'
import { createValue } from '../../lib/value.ts'

const SLOW_MS = 10_000
const SLOW =
  'It takes long to turn what you said into text. Nothing is lost, and it goes on. To send nothing, press Stop beside the message field.'

/** Who gets the words of a recording. */
export interface Ears {
  /** Sends what the user has said, who can have gone on before they heard anything of the last reply. */
  say(text: string, isUnheard?: boolean): void
  /** Ends what is under way. */
  stop(call: CallToStop): void
  /** Tells the user why nothing was sent. */
  tell(notice: string | null): void
}

/** How many recordings are being turned into text. */
export const inTranscription = createValue(0)

/** One message, as it was said. */
interface Unsent {
  /** Its beginning, as far as it is known. */
  readonly said?: string
  /** The rest of it. */
  readonly recordings: readonly Blob[]
  readonly ears: Ears
}

/** Messages that the user can still send, or cancel: not all of their words are known. */
export const unsent = createValue<readonly Unsent[]>([])

export const keepUnsent = (message: Unsent): void => unsent.set([...unsent.get(), message])

/** Says it in the cockpit, too, which has no buttons to send them again. */
export const tellCockpit = (notice: string | null): void =>
  window.tavik.voice.notice(
    notice && unsent.get().length > 0 ? `${notice} What you said waits in the main window.` : notice,
  )

let wanted = new AbortController()

/** Aborted once the user has cancelled all that is recorded by now. */
export const whileWanted = (): AbortSignal => wanted.signal

/** Nothing that was recorded until now is sent. */
export function dropRecordings(): void {
  wanted.abort()
  wanted = new AbortController()
  window.tavik.voice.dropSpeech()
}

/** Does a step on the way from a recording to its words. Null once they aren't wanted any more. */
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

/** The words of a recording; null once they aren't wanted any more. */
export async function wordsOf(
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
      // Right before it leaves: a long one takes its time until here.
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

/** Sends what has failed, in the order in which it was said. What fails again stays. */
export async function sendUnsent(): Promise<void> {
  const signal = AbortSignal.any([whileWanted(), sending.signal])
  while (!signal.aborted) {
    const [first] = unsent.get()
    if (!first) return
    const { said, recordings, ears } = first
    const words = [said]
    for (const recording of recordings) words.push((await wordsOf(recording, signal, ears.tell)) ?? '')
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
