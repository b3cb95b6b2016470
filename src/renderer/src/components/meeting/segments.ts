import { followSpeech } from '../voice/utterance.ts'

const SAMPLES_PER_MS = 16

/** The longest piece of speech. The transcriber takes 30 seconds, and a moment from before the first word is added. */
const LONGEST_MS = 29_000
/** From this length on, a short pause is enough to end a piece. It might otherwise be cut inside a word. */
const LONG_MS = 20_000
const BREATH_MS = 200
const PAUSE_MS = 1000
/** Something shorter isn't a word, but a knock on the table. */
const KNOCK_MS = 96
/** How late the phrase that calls Kaelo is recognised. The next word can have begun by then. */
const KNOWN_AFTER_MS = 384
/** A shorter piece is only the end of that phrase, and no question. */
const CALL_MS = 480

export const msOf = (sound: Float32Array): number => sound.length / SAMPLES_PER_MS

/** Cuts the sound of a microphone into pieces of speech. Everything else is dropped. */
export function cutSegments(tell: (segment: Float32Array) => void) {
  /** The time since the first word; null while nobody speaks. */
  let ms: number | null = null
  let shortest = KNOCK_MS

  const speech = followSpeech({
    speaks() {
      speech.keep()
      ms ??= 0
    },
    ended(durationMs) {
      if (durationMs <= shortest) ms = null
      shortest = KNOCK_MS
      end()
    },
  })
  function end(): void {
    const segment = speech.take()
    if (ms !== null) tell(segment)
    ms = null
  }

  return {
    /**
     * Takes the next moment of sound, and how likely it is speech. Answers whether somebody is speaking. With
     * `isBrief`, a short pause is enough to end a piece.
     */
    hear(step: Float32Array, score: number, isBrief = false): boolean {
      speech.hear(step, score, isBrief || (ms ?? 0) >= LONG_MS ? BREATH_MS : PAUSE_MS)
      if (ms !== null) ms += msOf(step)
      if (ms !== null && ms >= LONGEST_MS) end()
      return ms !== null
    },
    /** Ends the present piece, even in the middle of a word. */
    end,
    /** Begins a new piece, since Kaelo was called. The question can follow the call without a pause. */
    turnToKaelo(): void {
      const isSpeech = ms !== null
      const said = speech.take()
      if (isSpeech) tell(said)
      ms = null
      speech.drop()
      if (!isSpeech) return
      shortest = CALL_MS
      speech.hear(said.slice(-KNOWN_AFTER_MS * SAMPLES_PER_MS), 1, PAUSE_MS)
    },
  }
}
