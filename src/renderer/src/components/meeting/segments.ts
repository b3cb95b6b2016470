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

export const msOf = (sound: Float32Array): number => sound.length / SAMPLES_PER_MS

/** Cuts what a microphone hears into segments of speech. Of what isn't speech, nothing is told. */
export function cutSegments(tell: (segment: Float32Array) => void) {
  /** Since the first word; null while nobody speaks. */
  let ms: number | null = null

  const speech = followSpeech({
    speaks() {
      speech.keep()
      ms ??= 0
    },
    ended(durationMs) {
      if (durationMs <= KNOCK_MS) ms = null
      end()
    },
  })
  function end(): void {
    const segment = speech.take()
    if (ms !== null) tell(segment)
    ms = null
  }

  return {
    /** Takes the next step, and how likely it is speech. Answers whether somebody is speaking. */
    hear(step: Float32Array, score: number): boolean {
      speech.hear(step, score, (ms ?? 0) < LONG_MS ? PAUSE_MS : BREATH_MS)
      if (ms !== null) ms += msOf(step)
      if (ms !== null && ms >= LONGEST_MS) end()
      return ms !== null
    },
    /** What has been said until now is a segment, be it in the middle of a word. */
    end,
  }
}
