import { followSpeech } from '../voice/utterance.ts'

const SAMPLES_PER_MS = 16

/** The transcriber takes 30 seconds at a time. With what is kept from before the first word, this is just less. */
const LONGEST_MS = 29_000
/** From here on a breath ends the segment, or a word would be cut in two. */
const LONG_MS = 20_000
const BREATH_MS = 200
const PAUSE_MS = 1000
/** Shorter than any word: a knock on the table. */
const KNOCK_MS = 96
/** The phrase that calls Kaelo is known only when the next word may have begun. */
const KNOWN_AFTER_MS = 384
/** Its end alone is no question. */
const CALL_MS = 480

export const msOf = (sound: Float32Array): number => sound.length / SAMPLES_PER_MS

/** Cuts what a microphone hears into segments of speech. Of what isn't speech, nothing is told. */
export function cutSegments(tell: (segment: Float32Array) => void) {
  /** Since the first word; null while nobody speaks. */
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
     * Takes the next step, and how likely it is speech. Answers whether somebody is speaking. With `isBrief`, a breath
     * is enough to end a segment.
     */
    hear(step: Float32Array, score: number, isBrief = false): boolean {
      speech.hear(step, score, isBrief || (ms ?? 0) >= LONG_MS ? BREATH_MS : PAUSE_MS)
      if (ms !== null) ms += msOf(step)
      if (ms !== null && ms >= LONGEST_MS) end()
      return ms !== null
    },
    /** What has been said until now is a segment, be it in the middle of a word. */
    end,
    /** Kaelo was called: what is said from now on is a segment of its own, be it in one breath with the call. */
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
