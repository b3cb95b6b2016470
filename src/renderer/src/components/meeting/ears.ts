import { messageOf } from '../../../shared/index.ts'
import { sleep } from '../../lib/sleep.ts'
import { createValue } from '../../lib/value.ts'
import {
  closeMicrophoneStream,
  type EchoCancellation,
  openMicrophoneStream,
  whenLost,
} from '../voice/microphone.ts'
import { followSpeech, loudnessOf, WORD_SCORE } from '../voice/utterance.ts'
import { VERY_SURE } from '../voice/wakePhrase.ts'
import { openPhrase } from '../voice/wakeWord.ts'
import { cutSegments, msOf } from './segments.ts'

/** How often a microphone is looked for while there is none. */
const LOOK_MS = 2000
/** After so long without any sound, the microphone is off. Every room has some noise. */
const SILENT_MS = 30_000
const SILENT = 'The microphone is silent. Check that it is switched on.'
const OPENING = 'The microphone opens. What is said now isn’t heard yet.'
const BARS = 11

/** Why nothing is heard, as a sentence for the user; null if something is. */
export const deafness = createValue<string | null>(null)
export const isSomebodySpeaking = createValue(false)
/** How loud the last moments were, each from 0 to 1. */
export const loudness = createValue<readonly number[]>(new Array(BARS).fill(0))

/** Whether Kaelo can be called by its phrase. */
export const hearsCalls = createValue(false)

/** A question has to begin within this time after somebody has called Kaelo. */
const QUESTION_MS = 10_000

/**
 * The time in which somebody has to be heard for 0.6 seconds to interrupt Kaelo. A short word alone isn't that long.
 */
const CUT_IN_MS = 800

interface Told {
  /** Called with a piece of speech, as a sound file. */
  said(wavB64: string, durationMs: number, isForKaelo: boolean): void
  /** Called when somebody begins to speak or stops. */
  speaks(isSpeech: boolean): void
  /** Called when somebody has said the phrase that calls Kaelo. */
  called(): void
  /** Called when the microphone is gone or there is one again. */
  hasMicrophone(isThere: boolean): void
  /** Whether Kaelo is speaking. Pieces then end sooner, so that somebody who interrupts doesn't have to wait. */
  isSpeaking(): boolean
}

/** Listens to the room, with any microphone that there is. */
export function createEars(told: Told) {
  type Detector = typeof import('../voice/detector.ts')
  let detector: Detector | null = null
  let open: ReturnType<Detector['hearSteps']> | null = null
  let silentMs = 0
  let phrase: Awaited<ReturnType<typeof openPhrase>> | null = null
  /** The time until which the next words count as a question to Kaelo. */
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
  /** Finds out whether somebody interrupts Kaelo. A word does that, but not a cough. */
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

  /** Loads the detector for the phrase that calls Kaelo. If that fails, the meeting can be recorded all the same. */
  async function hearCalls(): Promise<void> {
    phrase ??= await openPhrase(told.called, VERY_SURE).catch(() => null)
    hearsCalls.set(phrase !== null)
  }

  function hear(step: Float32Array, score: number): void {
    silentMs = step.some(sample => sample !== 0) ? 0 : silentMs + msOf(step)
    deafness.set(silentMs < SILENT_MS ? null : SILENT)
    const isInReply = told.isSpeaking()
    const isSpeech = speech.hear(step, score, isInReply)
    if (!isInReply) words.drop()
    tellSpeech(isInReply ? cutsIn(step, score) : isSpeech)
    void phrase?.hear(step, score)
    loudness.set([...loudness.get().slice(1), levelOf(step)])
  }

  async function begin(): ReturnType<Detector['hearSteps']> {
    detector = await import('../voice/detector.ts')
    const stream = await openMicrophoneStream(echo)
    isEchoLeft = echo === 'all' && stream.getAudioTracks()[0]?.getSettings().echoCancellation !== echo
    whenLost(stream, () => {
      close()
      void keepOpen()
    })
    void hearCalls()
    return detector
      .hearSteps(async () => stream, hear)
      .catch(error => {
        closeMicrophoneStream(stream)
        throw error
      })
  }

  /** Closes the microphone. Words that are just being said are reported before this returns. */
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

  /** Opens a microphone as soon as there is one. */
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
    /** Opens the microphone. Fails with a sentence for the user. Answers false if it was closed again meanwhile. */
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
    /** Treats the next words as a question to Kaelo. */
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
    /** Whether the microphone also hears the others in a call, if loudspeakers play them. */
    isEchoLeft: () => isEchoLeft,
  }
}

const PIECE = 0x8000

/**
 * Encodes bytes without waiting. The last words are reported while the page is being closed, when a file reader would
 * be too late.
 */
function atOnceInBase64(bytes: Uint8Array): string {
  let text = ''
  for (let start = 0; start < bytes.length; start += PIECE)
    text += String.fromCharCode(...bytes.subarray(start, start + PIECE))
  return btoa(text)
}

const QUIETEST_DB = -60

/** How loud a moment is, from 0 to 1. A whisper is little, and a loud voice nearly 1. */
function levelOf(step: Float32Array): number {
  return Math.min(1, Math.max(0, 1 - (20 * Math.log10(loudnessOf(step))) / QUIETEST_DB))
}
