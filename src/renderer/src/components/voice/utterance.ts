/** The length of a step of sound. The detector judges one at a time. */
const STEP_MS = 96
/** How many steps before the first speech are kept. The beginning of a word is too quiet for the detector. */
const STEPS_BEFORE = 6
const SPEECH = 0.5
const FAINT = 0.3
/** Where a soft radio plays, the detector is seldom so sure that nobody speaks. */
const SILENCE = 0.1
/**
 * The sum of the scores of a word's steps. Even the shortest word has more, and coughs, knocks and typing have less,
 * however loud they are.
 */
export const WORD_SCORE = 0.75
/** So much of what somebody says is kept if it counts only from later on, since Kaelo couldn't be interrupted yet. */
const LATE_STEPS = Math.floor(5000 / STEP_MS)
/** The pause that ends a sound which isn't a word. */
const COUGH_MS = 200
/** Services for speech take no more at once. */
const LONGEST_MS = 5 * 60_000

/** Speech that is so many times quieter than the user's isn't theirs: a radio plays, or others talk further away. */
const TIMES_QUIETER = 6
/** The same, measured by a single word. Whoever begins loudly goes on more softly, but not by so much. */
const TIMES_QUIETER_THAN_WORD = 10
/** How much the loudest speech still counts with each step. It fades by half in two minutes. */
const FADING = 0.5 ** (STEP_MS / 120_000)

interface Told {
  /** Called while somebody speaks, with each step until `keep` is called. */
  speaks(): void
  /**
   * Called when they have stopped, with the time from the first sound to the last in milliseconds; 0 if it wasn't a
   * word.
   */
  ended(durationMs: number): void
}

/**
 * Follows whether somebody speaks, and keeps the sound from half a second before they began. If `leastScore` is given,
 * faint sounds count too, but only once the scores of all steps together reach it.
 */
export function followSpeech({ speaks, ended }: Told, leastScore = 0) {
  const least = leastScore > 0 ? FAINT : SPEECH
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
    /**
     * Takes the next step of sound, with the probability that it is speech. A pause of `patienceMs` ends the speech.
     */
    hear(samples: Float32Array, score: number, patienceMs: number): void {
      steps.push(samples)
      if (!isKept) steps = steps.slice(-(STEPS_BEFORE + Math.min(length + quiet, LATE_STEPS)))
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
    /** Answers the sound that was kept, and keeps no more. */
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
    /** Ends what was said until now, since it isn't meant for this listener. */
    drop(): void {
      if (length > 0) ended(0)
      steps = []
      isKept = false
      forget()
    },
  }
}

export const loudnessOf = (samples: Float32Array): number =>
  Math.sqrt(samples.reduce((sum, sample) => sum + sample ** 2, 0) / samples.length)

/** A shout or a laugh lasts for fewer steps, and isn't the measure of what is said after it. */
const STEPS_MEASURED = 10

/**
 * Tells whether a step of sound is loud enough to be the user's. The measure is the loudest second of speech until then,
 * but none while Kaelo speaks. It begins with how loud the user has called Kaelo, since a first wish is often too short.
 * A word is a measure, too, until a second of silence: a radio goes on, but whoever has called somebody in the next room
 * waits for them.
 */
export function tellUserApart(call = 0) {
  let loudest: readonly number[] = new Array(STEPS_MEASURED).fill(call)
  let isWordMeasure = false
  let silence = 0
  return (samples: Float32Array, score: number, isKaeloSilent: boolean): boolean => {
    const loudness = loudnessOf(samples)
    loudest = loudest.map(each => each * FADING)
    silence = score < SILENCE ? silence + 1 : 0
    isWordMeasure &&= silence < STEPS_MEASURED
    if (isKaeloSilent && score >= SPEECH) {
      loudest = [...loudest, loudness].sort((a, b) => b - a).slice(0, STEPS_MEASURED)
      isWordMeasure ||= loudness >= (loudest[1] ?? 0)
    }
    if (isWordMeasure && loudness * TIMES_QUIETER_THAN_WORD < (loudest[1] ?? 0)) return false
    return loudness * TIMES_QUIETER >= (loudest.at(-1) ?? 0)
  }
}
