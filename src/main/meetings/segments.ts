import { randomUUID } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { forUser } from '../errors/index.ts'
import { msOf, samplesIn, silence, wavOf } from './sound.ts'
import { whisperModelDir } from './speechModel.ts'
import type { Voice } from './state.ts'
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
  readonly voice: Voice
  /** Milliseconds from the meeting's start. */
  readonly startOffsetMs: number
  /** Beside the model, since hours of it can wait. */
  readonly path: string
  /** How long it is; null where only the transcriber may understand the file. */
  readonly ms: number | null
}

interface Listener {
  readonly onText: (voice: Voice, startOffsetMs: number, text: string) => void
  readonly onFailure: (voice: Voice, startOffsetMs: number, reason: string) => void
}

/** What isn't speech is something to be done in its turn. */
type Waiting = Segment | (() => void)

/** Has the speech of one meeting written down in the order in which it comes, one run after the other. */
export function createSegmentQueue({ onText, onFailure }: Listener) {
  const waiting: Waiting[] = []
  let running: Promise<void> | null = null
  let isOver = false
  let hanging = 0

  async function work(): Promise<void> {
    while (waiting.length > 0) {
      const run = nextRun(waiting)
      if (typeof run === 'function') {
        run()
        continue
      }
      const [{ voice, startOffsetMs }] = run
      try {
        const text = await transcribe(run)
        hanging = 0
        if (isOver) return
        if (isNonSpeechAnnotation(text)) console.log(`[Meeting] dropping non-speech annotation: ${text}`)
        else if (text) onText(voice, startOffsetMs, text)
      } catch (error) {
        hanging = error instanceof TranscriberHangs ? hanging + 1 : 0
        if (hanging >= MOST_HANGING) waiting.push(...withoutSpeech(waiting.splice(0)))
        if (!isOver) onFailure(voice, startOffsetMs, forUser(error, 'meeting: transcribe'))
      }
    }
    running = null
  }

  return {
    enqueueSegment(voice: Voice, startOffsetMs: number, wav: Buffer): void {
      const path = join(whisperModelDir(), `${SOUND}${randomUUID()}.wav`)
      const samples = samplesIn(wav)
      try {
        writeFileSync(path, wav, ONLY_OURS)
      } catch (error) {
        remove({ path })
        onFailure(voice, startOffsetMs, forUser(error, 'meeting: sound'))
        return
      }
      waiting.push({ voice, startOffsetMs, path, ms: samples && msOf(samples.length) })
      running ??= work()
    },
    /** Does it once all that has come until now is written down. */
    inTurn(act: () => void): void {
      if (running) waiting.push(act)
      else act()
    },
    /** What still waits belongs to nobody any more. */
    drop(): void {
      isOver = true
      withoutSpeech(waiting.splice(0))
    },
    /** Ends once all that has come is written down. */
    drained: async (): Promise<void> => running ?? undefined,
  }
}

type Run = [Segment, ...Segment[]]

/** What one voice has said shares a run where it waits next to each other. */
function nextRun(waiting: Waiting[]): Run | (() => void) {
  const [first] = waiting
  if (typeof first === 'function') return waiting.shift() as typeof first
  let ms = 0
  const tooLate = waiting.findIndex(next => {
    if (typeof next === 'function' || !isSameVoice(next.voice, first?.voice)) return true
    ms += next.ms ?? Number.POSITIVE_INFINITY
    return ms > LONGEST_RUN_MS
  })
  return waiting.splice(0, tooLate < 0 ? waiting.length : Math.max(1, tooLate)) as Run
}

const isSameVoice = (one: Voice, other?: Voice) =>
  one.lane === other?.lane && one.maybeName === other.maybeName && one.isForKaelo === other.isForKaelo

/** Removes the sound, and answers what else there is to be done. */
const withoutSpeech = (waiting: readonly Waiting[]): (() => void)[] =>
  waiting.flatMap(next => {
    if (typeof next === 'function') return [next]
    remove(next)
    return []
  })

async function transcribe(run: Run): Promise<string> {
  // The name tells after a crash whose sound it was.
  const path = join(tmpdir(), basename(run[0].path))
  try {
    writeFileSync(path, soundOf(run), ONLY_OURS)
    return await transcribeLocalWav(path)
  } finally {
    for (const each of [{ path }, ...run]) remove(each)
  }
}

/** One sound of all, long enough for the transcriber. */
function soundOf(run: Run): Buffer {
  const wavs = run.map(({ path }) => readFileSync(path))
  const ms = run.reduce((sum, segment) => sum + (segment.ms ?? SHORTEST_RUN_MS), 0)
  if (wavs[0] && run.length === 1 && ms >= SHORTEST_RUN_MS) return wavs[0]
  const pieces = wavs.map(wav => samplesIn(wav) ?? Buffer.alloc(0))
  return wavOf(...pieces, silence(Math.max(0, SHORTEST_RUN_MS - ms)))
}

function remove({ path }: Pick<Segment, 'path'>): void {
  try {
    rmSync(path, { force: true })
  } catch (error) {
    console.warn('[Meeting] sound could not be removed:', error)
  }
}

/** What a crash has left of it. Other sound in the temporary folder belongs to another user or a running copy. */
export function removeSound(): void {
  const folder = whisperModelDir()
  if (!existsSync(folder)) return
  for (const name of readdirSync(folder).filter(each => each.startsWith(SOUND))) {
    remove({ path: join(tmpdir(), name) })
    remove({ path: join(folder, name) })
  }
}
