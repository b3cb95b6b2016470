/** The detector judges the sound in steps of this length. */
const STEP_MS = 96
/** The first sound of a word is quieter than what the detector takes for speech. */
const STEPS_BEFORE = 6
const SPEECH = 0.5
const FAINT = 0.3
/** What the steps of the shortest word score together. A cough, a knock or typing stays below, however loud. */
export const WORD_SCORE = 0.75
/** As long as it takes to know a word. */
const WORD_STEPS = 2
/** After a sound that is no word. */
const COUGH_MS = 200
/** A service takes no more at a time. */
const LONGEST_MS = 5 * 60_000

interface Told {
  /** Somebody speaks. Told again with each step until it is kept. */
  speaks(): void
  /** They have ended, after so many milliseconds from their first sound to their last; 0 for what was no word. */
  ended(durationMs: number): void
}

/**
 * Follows who speaks into the microphone, and keeps what they say from half a second before. With `leastScore`, faint
 * sounds count, too, and nobody speaks until all steps since the first score so much together.
 */
export function followSpeech({ speaks, ended }: Told, leastScore = 0) {
  const least = leastScore > 0 ? FAINT : SPEECH
  const before = leastScore > 0 ? STEPS_BEFORE + WORD_STEPS : STEPS_BEFORE
  let steps: Float32Array[] = []
  let isKept = false
  let length = 0
  let quiet = 0
  let total = 0

  function forget(): void {
    length = 0
    quiet = 0
    total = 0
  }

  return {
    /** Takes the next step, and how likely it is speech. So much quiet ends it. */
    hear(samples: Float32Array, score: number, patienceMs: number): void {
      steps.push(samples)
      if (!isKept) steps = steps.slice(-before)
      if (score >= least) total += score
      const isWord = total >= leastScore
      if (score >= least) {
        length += quiet + 1
        quiet = 0
        if (!isKept && isWord) speaks()
      } else if (length > 0) {
        quiet++
      }
      const isLongest = (length + quiet) * STEP_MS >= LONGEST_MS
      if (length > 0 && (quiet * STEP_MS >= (isWord ? patienceMs : COUGH_MS) || isLongest)) {
        const durationMs = isWord ? length * STEP_MS : 0
        forget()
        ended(durationMs)
      }
    },
    keep(): void {
      isKept = true
    },
    /** What was kept; from now on nothing is. */
    take(): Float32Array {
      const samples = new Float32Array(steps.reduce((sum, step) => sum + step.length, 0))
      let at = 0
      for (const step of steps) {
        samples.set(step, at)
        at += step.length
      }
      steps = []
      isKept = false
      return samples
    },
    /** What was said until now is for somebody else. */
    drop(): void {
      if (length > 0) ended(0)
      steps = []
      isKept = false
      forget()
    },
  }
}
