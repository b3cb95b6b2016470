import { messageOf } from '../../../shared/index.ts'
import { sleep } from '../../lib/sleep.ts'
import { createValue } from '../../lib/value.ts'
import { type EchoCancellation, listen, release, whenLost } from '../voice/microphone.ts'
import { followSpeech, WORD_SCORE } from '../voice/utterance.ts'
import { openPhrase } from '../voice/wakeWord.ts'
import { cutSegments, msOf } from './segments.ts'

/** How often a microphone is looked for while there is none. */
const LOOK_MS = 2000
/** Every room has some noise. */
const SILENT_MS = 30_000
const SILENT = 'The microphone is silent. Check that it is switched on.'
const OPENING = 'The microphone opens. What is said now isn’t heard yet.'
const BARS = 11

/** Why nothing is heard, as sentences for the user. */
export const deafness = createValue<string | null>(null)
export const isSomebodySpeaking = createValue(false)
/** How loud the last moments were, each from 0 to 1. */
export const loudness = createValue<readonly number[]>(new Array(BARS).fill(0))

/** Whether Kaelo can be called by its phrase. */
export const hearsCalls = createValue(false)

/** Who has called Kaelo begins to ask within this time. */
const QUESTION_MS = 10_000

/** Whoever cuts in has to be heard for 0.6 seconds, which a short word alone doesn't take. */
const CUT_IN_MS = 800

interface Told {
  /** A segment of speech, as a sound file. */
  said(wavB64: string, durationMs: number, isForKaelo: boolean): void
  /** Somebody has begun to speak, or has ended. */
  speaks(isSpeech: boolean): void
  /** Somebody has said the phrase that calls Kaelo. */
  called(): void
  /** There is no microphone to hear with, or one again. */
  hasMicrophone(isThere: boolean): void
  /** Kaelo speaks, and whoever cuts in shouldn't have to wait. */
  isSpeaking(): boolean
}

/** Hears what is said in the room, with whatever microphone there is. */
export function createEars(told: Told) {
  type Detector = typeof import('../voice/detector.ts')
  let detector: Detector | null = null
  let open: ReturnType<Detector['hearSteps']> | null = null
  let silentMs = 0
  let phrase: Awaited<ReturnType<typeof openPhrase>> | null = null
  /** Until then, what somebody begins to say is a question to Kaelo. */
  let asksUntil = 0
  let echo: EchoCancellation = true
  let isEchoLeft = false
  let isDeaf = false
  const speech = cutSegments(segment => {
    if (!detector) return
    const isForKaelo = Date.now() - msOf(segment) < asksUntil
    if (isForKaelo) asksUntil = 0
    told.said(atOnceInBase64(detector.wavOf(segment)), msOf(segment), isForKaelo)
  })

  let isCutIn = false
  /** While Kaelo speaks, a word cuts in, and a cough doesn't. */
  const words = followSpeech(
    {
      speaks: () => {
        isCutIn = true
      },
      ended: () => {
        isCutIn = false
      },
    },
    WORD_SCORE,
  )

  function cutsIn(step: Float32Array, score: number): boolean {
    words.hear(step, score, CUT_IN_MS)
    return isCutIn
  }

  function tellSpeech(isSpeech: boolean): void {
    if (isSpeech !== isSomebodySpeaking.get()) told.speaks(isSpeech)
    isSomebodySpeaking.set(isSpeech)
  }

  /** A meeting can be recorded without it. */
  async function hearCalls(): Promise<void> {
    phrase ??= await openPhrase(told.called).catch(() => null)
    hearsCalls.set(phrase !== null)
  }

  function hear(step: Float32Array, score: number): void {
    silentMs = step.some(sample => sample !== 0) ? 0 : silentMs + msOf(step)
    deafness.set(silentMs < SILENT_MS ? null : SILENT)
    const isInReply = told.isSpeaking()
    const isSpeech = speech.hear(step, score, isInReply)
    if (!isInReply) words.drop()
    tellSpeech(isInReply ? cutsIn(step, score) : isSpeech)
    void phrase?.hear(step)
    loudness.set([...loudness.get().slice(1), levelOf(step)])
  }

  async function begin(): ReturnType<Detector['hearSteps']> {
    detector = await import('../voice/detector.ts')
    const stream = await listen(echo)
    isEchoLeft = echo === 'all' && stream.getAudioTracks()[0]?.getSettings().echoCancellation !== echo
    whenLost(stream, () => {
      close()
      void keepOpen()
    })
    void hearCalls()
    return detector
      .hearSteps(async () => stream, hear)
      .catch(error => {
        release(stream)
        throw error
      })
  }

  /** What is being said is told before this returns. */
  function close(): void {
    speech.end()
    silentMs = 0
    isDeaf = false
    tellSpeech(false)
    deafness.set(null)
    open?.then(
      steps => steps.destroy(),
      () => {},
    )
    open = null
  }

  /** Hears as soon as there is a microphone, unless one is open. */
  async function keepOpen(): Promise<void> {
    while (!open) {
      const mine = begin()
      open = mine
      deafness.set(deafness.get() ?? OPENING)
      const problem = await mine.then(() => null, messageOf)
      if (open !== mine) return
      if (isDeaf !== (problem !== null)) told.hasMicrophone(isDeaf)
      isDeaf = problem !== null
      if (problem === null) return
      deafness.set(problem.replace(', then try again.', ': the recording goes on by itself.'))
      await sleep(LOOK_MS)
      if (open !== mine) return
      open = null
    }
  }

  return {
    /** Fails with a sentence for the user. Answers whether it is still open: it can have been closed meanwhile. */
    async open(): Promise<boolean> {
      const mine = open ?? begin()
      open = mine
      try {
        await mine
      } catch (error) {
        if (open === mine) open = null
        throw error
      }
      return open === mine
    },
    keepOpen,
    close,
    /** What is said next is a question to Kaelo. */
    turnToKaelo(): void {
      speech.turnToKaelo()
      asksUntil = Date.now() + QUESTION_MS
    },
    cancelEcho(next: EchoCancellation): void {
      if (next === echo) return
      echo = next
      if (!open) return
      close()
      void keepOpen()
    },
    /** Whether others in a call are heard by the microphone, too, where loudspeakers play them. */
    isEchoLeft: () => isEchoLeft,
  }
}

const PIECE = 0x8000

/** A page that is on its way out can't wait for a file reader. */
function atOnceInBase64(bytes: Uint8Array): string {
  let text = ''
  for (let start = 0; start < bytes.length; start += PIECE)
    text += String.fromCharCode(...bytes.subarray(start, start + PIECE))
  return btoa(text)
}

const QUIETEST_DB = -60

/** A whisper is a little, a loud voice nearly all. */
function levelOf(step: Float32Array): number {
  const power = step.reduce((sum, sample) => sum + sample ** 2, 0) / step.length
  return Math.min(1, Math.max(0, 1 - (10 * Math.log10(power)) / QUIETEST_DB))
}
