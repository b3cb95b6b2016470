import { bytesIn, msOf, wavOf } from '../sound.ts'

/** How much sound from before the first word belongs to a segment. */
const PREROLL = bytesIn(300)
/** The transcriber takes no more at a time. */
const LONGEST = bytesIn(30_000)
/** Anything shorter is a noise. */
const SHORTEST = bytesIn(400)

/**
 * Cuts what a call's application plays into segments of speech. `elapsed` tells how long the meeting has run; from the
 * first sound on, only sound counts, however late it comes.
 */
export function createAppLane(
  elapsed: () => number,
  onSegment: (startOffsetMs: number, wav: Buffer) => void,
) {
  let beganAt: number | null = null
  let heardBytes = 0
  /** The segment; while nobody speaks, only the last moments. */
  const kept: Buffer[] = []
  let keptBytes = 0
  /** How much has come since the first word; null while nobody speaks. */
  let spokenBytes: number | null = null

  /** Takes the first of what is kept. */
  function take(bytes: number): Buffer[] {
    const taken: Buffer[] = []
    keptBytes -= bytes
    for (let missing = bytes; missing > 0; ) {
      const [first = Buffer.alloc(missing)] = kept
      taken.push(first.subarray(0, missing))
      if (first.length > missing) kept[0] = first.subarray(missing)
      else kept.shift()
      missing -= first.length
    }
    return taken
  }

  function tell(bytes: number): void {
    const startOffsetMs = (beganAt ?? 0) + msOf(heardBytes - keptBytes)
    onSegment(Math.round(startOffsetMs), wavOf(...take(bytes)))
  }

  function speechEnds(shortest = SHORTEST): void {
    if (spokenBytes !== null && spokenBytes >= shortest) tell(keptBytes)
    else take(keptBytes)
    spokenBytes = null
  }

  return {
    hear(samples: Buffer): void {
      beganAt ??= Math.max(0, elapsed() - msOf(samples.length))
      heardBytes += samples.length
      kept.push(samples)
      keptBytes += samples.length
      if (spokenBytes === null) {
        take(Math.max(0, keptBytes - PREROLL))
        return
      }
      spokenBytes += samples.length
      if (keptBytes >= LONGEST) {
        tell(LONGEST)
        spokenBytes = keptBytes
      }
    },
    speechStarts(): void {
      spokenBytes ??= 0
    },
    speechEnds: () => speechEnds(),
    /** Ends the segment at once, even in the middle of a word. */
    flush: () => speechEnds(1),
  }
}
