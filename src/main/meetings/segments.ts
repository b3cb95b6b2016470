import { randomUUID } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { forUser } from '../errors/index.ts'
import { msOf, samplesIn, silence, wavOf } from './sound.ts'
import { whisperModelDir } from './speechModel.ts'
import { isNonSpeechAnnotation, TranscriberHangs, transcribeLocalWav } from './transcriber.ts'

/** The transcriber takes as long for a word as for so much speech. */
const LONGEST_RUN_MS = 30_000
/** It gives no text for less. */
const SHORTEST_RUN_MS = 1100

/** After so many runs in a row that hang, nobody waits for what has come meanwhile: it would take hours. */
const MOST_HANGING = 3

const SOUND = 'tvk-meeting-seg-'
const ONLY_OURS = { mode: 0o600, flag: 'wx' }

/** A piece of speech of a meeting. */
interface Segment {
  /** Milliseconds from the meeting's start. */
  readonly startOffsetMs: number
  /** Beside the model, since hours of it can wait. */
  readonly path: string
  /** How long it is; null where only the transcriber may understand the file. */
  readonly ms: number | null
}

interface Listener {
  readonly onText: (startOffsetMs: number, text: string) => void
  readonly onFailure: (startOffsetMs: number, reason: string) => void
}

/** Has the speech of one meeting written down in the order in which it comes, one run after the other. */
export function createSegmentQueue({ onText, onFailure }: Listener) {
  const waiting: Segment[] = []
  let running: Promise<void> | null = null
  let isOver = false
  let hanging = 0

  async function work(): Promise<void> {
    while (waiting.length > 0) {
      const run = nextRun(waiting)
      const [{ startOffsetMs }] = run
      try {
        const text = await transcribe(run)
        hanging = 0
        if (isOver) return
        if (isNonSpeechAnnotation(text)) console.log(`[Meeting] dropping non-speech annotation: ${text}`)
        else if (text) onText(startOffsetMs, text)
      } catch (error) {
        hanging = error instanceof TranscriberHangs ? hanging + 1 : 0
        if (hanging >= MOST_HANGING) waiting.splice(0).forEach(remove)
        if (!isOver) onFailure(startOffsetMs, forUser(error, 'meeting: transcribe'))
      }
    }
    running = null
  }

  return {
    enqueueSegment(startOffsetMs: number, wavB64: string): void {
      const path = newSound(whisperModelDir())
      const wav = Buffer.from(wavB64, 'base64')
      const samples = samplesIn(wav)
      try {
        writeFileSync(path, wav, ONLY_OURS)
      } catch (error) {
        remove({ path })
        onFailure(startOffsetMs, forUser(error, 'meeting: sound'))
        return
      }
      waiting.push({ startOffsetMs, path, ms: samples && msOf(samples) })
      running ??= work()
    },
    /** What still waits belongs to nobody any more. */
    drop(): void {
      isOver = true
      waiting.splice(0).forEach(remove)
    },
    /** Ends once all that has come is written down. */
    drained: async (): Promise<void> => running ?? undefined,
  }
}

type Run = [Segment, ...Segment[]]

/** What waits next to each other shares a run. */
function nextRun(waiting: Segment[]): Run {
  let ms = 0
  const tooLate = waiting.findIndex(segment => {
    ms += segment.ms ?? Number.POSITIVE_INFINITY
    return ms > LONGEST_RUN_MS
  })
  return waiting.splice(0, tooLate < 0 ? waiting.length : Math.max(1, tooLate)) as Run
}

async function transcribe(run: Run): Promise<string> {
  const path = newSound(tmpdir())
  try {
    writeFileSync(path, soundOf(run), ONLY_OURS)
    return await transcribeLocalWav(path)
  } finally {
    for (const each of [...run, { path }]) remove(each)
  }
}

/** One sound of all, long enough for the transcriber. */
function soundOf(run: Run): Buffer {
  const wavs = run.map(({ path }) => readFileSync(path))
  const ms = run.reduce((sum, segment) => sum + (segment.ms ?? SHORTEST_RUN_MS), 0)
  if (wavs[0] && run.length === 1 && ms >= SHORTEST_RUN_MS) return wavs[0]
  const pieces = wavs.map(wav => samplesIn(wav) ?? Buffer.alloc(0))
  return wavOf(Buffer.concat([...pieces, silence(Math.max(0, SHORTEST_RUN_MS - ms))]))
}

const newSound = (folder: string) => join(folder, `${SOUND}${randomUUID()}.wav`)

function remove({ path }: Pick<Segment, 'path'>): void {
  try {
    rmSync(path, { force: true })
  } catch (error) {
    console.warn('[Meeting] sound could not be removed:', error)
  }
}

/** What a crash has left of it. */
export function removeSound(): void {
  for (const folder of [tmpdir(), whisperModelDir()].filter(existsSync)) {
    for (const name of readdirSync(folder)) if (name.startsWith(SOUND)) remove({ path: join(folder, name) })
  }
}
