import { randomUUID } from 'node:crypto'
import { readdirSync, rmSync } from 'node:fs'
import { rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { forUser } from '../errors/index.ts'
import { msOf, samplesIn, silence, wavOf } from './sound.ts'
import { isNonSpeechAnnotation, transcribeLocalWav } from './transcriber.ts'

/** The transcriber takes as long for a word as for so much speech. */
const LONGEST_RUN_MS = 30_000
/** It gives no text for less. */
const SHORTEST_RUN_MS = 1100

/** A piece of speech of a meeting. */
interface Segment {
  /** Milliseconds from the meeting's start. */
  readonly startOffsetMs: number
  readonly wav: Buffer
}

interface Listener {
  readonly onText: (startOffsetMs: number, text: string) => void
  readonly onFailure: (startOffsetMs: number, reason: string) => void
}

/** Has the speech of one meeting written down in the order in which it comes, one run after the other. */
export function createSegmentQueue({ onText, onFailure }: Listener) {
  const waiting: Segment[] = []
  let running: Promise<void> | null = null

  async function work(): Promise<void> {
    for (let next = nextRun(waiting); next; next = nextRun(waiting)) {
      try {
        const text = await transcribe(next.wav)
        if (isNonSpeechAnnotation(text)) console.log(`[Meeting] dropping non-speech annotation: ${text}`)
        else if (text) onText(next.startOffsetMs, text)
      } catch (error) {
        onFailure(next.startOffsetMs, forUser(error, 'meeting: transcribe'))
      }
    }
    running = null
  }

  return {
    enqueueSegment(segment: Segment): void {
      waiting.push(segment)
      running ??= work()
    },
    /** What still waits belongs to nobody any more. */
    drop(): void {
      waiting.length = 0
    },
    /** Ends once all that has come is written down. */
    drained: async (): Promise<void> => running ?? undefined,
  }
}

/** What waits next to each other shares a run. */
function nextRun(waiting: Segment[]): Segment | null {
  const first = waiting.shift()
  const samples = first && samplesIn(first.wav)
  if (!samples) return first ?? null
  const pieces = [samples]
  let ms = msOf(samples)
  for (let next = waiting[0]; next; next = waiting[0]) {
    const more = samplesIn(next.wav)
    if (!more || ms + msOf(more) > LONGEST_RUN_MS) break
    ms += msOf(more)
    pieces.push(more)
    waiting.shift()
  }
  if (ms < SHORTEST_RUN_MS) pieces.push(silence(SHORTEST_RUN_MS - ms))
  return { startOffsetMs: first.startOffsetMs, wav: wavOf(Buffer.concat(pieces)) }
}

const SOUND = 'tvk-meeting-seg-'

/** What a crash has left of it. */
export function removeSound(): void {
  const left = readdirSync(tmpdir()).filter(name => name.startsWith(SOUND))
  for (const name of left) rmSync(join(tmpdir(), name), { force: true })
}

async function transcribe(wav: Buffer): Promise<string> {
  const path = join(tmpdir(), `${SOUND}${randomUUID()}.wav`)
  try {
    await writeFile(path, wav, { mode: 0o600, flag: 'wx' })
    return await transcribeLocalWav(path)
  } finally {
    await rm(path, { force: true }).catch(error =>
      console.warn('[Meeting] sound could not be removed:', error),
    )
  }
}
