import { randomUUID } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { forUser } from '../../frame/errors/index.ts'
import { firstBytes, patiently } from '../../frame/storage/index.ts'
import { inLine } from '../../frame/work/index.ts'
import { msOf, samplesIn, silentSound, wavOf } from './sound.ts'
import { whisperModelDir } from './speechModel.ts'
import type { Voice } from './state.ts'
import { isNonSpeechAnnotation, TranscriberGone, transcribeLocalWav } from './transcriber.ts'

/** The transcriber works in parts of this length, and takes as long for a single word as for a full one. */
const LONGEST_RUN_MS = 30_000
/** For shorter sound, the transcriber gives no text. */
const SHORTEST_RUN_MS = 1100

const SOUND = 'tvk-meeting-seg-'
const ONLY_OURS = { mode: 0o600, flag: 'wx' }

/** A piece of speech of a meeting. */
interface Segment {
  readonly voice: Voice
  /** Milliseconds from the meeting's start. */
  readonly startOffsetMs: number
  /** The sound lies in the folder of the speech model and not in memory, since hours of it can wait. */
  readonly path: string
  /** How long it is; null where only the transcriber may understand the file. */
  readonly ms: number | null
  /** The transcriber has failed at it once. */
  readonly isTried?: boolean
}

/** The first line of a piece's file, before its sound. After a crash, it tells where the words belong. */
type Label = Pick<Segment, 'voice' | 'startOffsetMs' | 'ms'> & Owner

interface Owner {
  readonly meetingId: string
  readonly transcriptPath: string
}

interface Listener {
  readonly onText: (voice: Voice, startOffsetMs: number, text: string) => void
  readonly onFailure: (voice: Voice, startOffsetMs: number, reason: string) => void
  /** The speech can only be written down after a later start. */
  readonly onKept: (reason: string) => void
}

/** A function is called when its turn comes, after the speech before it. */
type Waiting = Segment | (() => void)

/** Has the speech of one meeting written down in the order in which it comes, one run after the other. */
export function createSegmentQueue(owner: Owner, { onText, onFailure, onKept }: Listener) {
  const waiting: Waiting[] = []
  let running: Promise<void> | null = null
  let isDropped = false

  async function work(): Promise<void> {
    while (waiting.length > 0) {
      const run = nextRun(waiting)
      if (typeof run === 'function') run()
      else await writeDown(run)
    }
    running = null
  }

  /** Pieces that have failed together are tried once more, each alone. Only one that fails again is given up. */
  async function writeDown(run: Run): Promise<void> {
    const [{ voice, startOffsetMs, isTried = false }] = run
    try {
      // The meeting before may still be written down. Two transcribers at once would only slow each other down.
      const text = await inLine('speech', () => transcribe(run, isTried))
      if (isDropped) return run.forEach(remove)
      if (isNonSpeechAnnotation(text)) console.log(`[Meeting] dropping non-speech annotation: ${text}`)
      else if (text) onText(voice, startOffsetMs, text)
    } catch (error) {
      if (isDropped) return run.forEach(remove)
      if (!isTried) {
        console.warn('[Meeting] speech is tried again:', error)
        waiting.unshift(...run.map(segment => ({ ...segment, isTried: true })))
        return
      }
      const reason = forUser(error, 'meeting: transcribe')
      if (error instanceof TranscriberGone) return onKept(reason)
      onFailure(voice, startOffsetMs, reason)
    }
    run.forEach(remove)
  }

  return {
    enqueueSegment(voice: Voice, startOffsetMs: number, wav: Buffer): void {
      const path = join(whisperModelDir(), `${SOUND}${randomUUID()}`)
      const samples = samplesIn(wav)
      const ms = samples && msOf(samples.length)
      const label: Label = { ...owner, voice, startOffsetMs, ms }
      try {
        writeFileSync(path, Buffer.concat([Buffer.from(`${JSON.stringify(label)}\n`), wav]), ONLY_OURS)
      } catch (error) {
        remove({ path })
        onFailure(voice, startOffsetMs, forUser(error, 'meeting: sound'))
        return
      }
      waiting.push({ voice, startOffsetMs, path, ms })
      running ??= work()
    },
    /** Takes up what the application left undone when it last ended. */
    resume(segments: readonly Segment[]): void {
      waiting.push(...segments)
      running ??= work()
    },
    /** Calls `act` once everything that was said before is written down. */
    inTurn(act: () => void): void {
      if (running) waiting.push(act)
      else act()
    },
    /** Drops everything that isn't written down yet, since the meeting is deleted. */
    drop(): void {
      isDropped = true
      for (const next of waiting.splice(0)) if (typeof next === 'object') remove(next)
    },
    /** Ends once all that has come is written down. */
    drained: async (): Promise<void> => running ?? undefined,
  }
}

type Run = [Segment, ...Segment[]]

/** What is transcribed next, in one go: neighbouring pieces of the same voice, as long as they fit. */
function nextRun(waiting: Waiting[]): Run | (() => void) {
  const [first] = waiting
  if (typeof first !== 'object') return waiting.shift() as () => void
  let ms = 0
  const tooLate = waiting.findIndex(next => {
    if (typeof next === 'function' || !isSameVoice(next.voice, first.voice)) return true
    if ((first.isTried || next.isTried) && next !== first) return true
    ms += next.ms ?? Number.POSITIVE_INFINITY
    return ms > LONGEST_RUN_MS
  })
  return waiting.splice(0, tooLate < 0 ? waiting.length : Math.max(1, tooLate)) as Run
}

const isSameVoice = (one: Voice, other: Voice) =>
  one.lane === other.lane &&
  one.maybeName === other.maybeName &&
  one.isForKaelo === other.isForKaelo &&
  one.isOverReply === other.isOverReply &&
  one.echoOf === other.echoOf

async function transcribe(run: Run, isPatient: boolean): Promise<string> {
  const path = copyOf(run[0])
  try {
    writeFileSync(path, soundOf(run), ONLY_OURS)
    return await transcribeLocalWav(path, isPatient)
  } finally {
    remove({ path })
  }
}

/** A copy has its piece's name, so that it can be found and removed after a crash. */
const copyOf = ({ path }: Pick<Segment, 'path'>) => join(tmpdir(), `${basename(path)}.wav`)

/** The sound of all pieces in one, with silence added where it would be too short for the transcriber. */
function soundOf(run: Run): Buffer {
  const wavs = run.map(soundIn)
  const ms = run.reduce((sum, segment) => sum + (segment.ms ?? SHORTEST_RUN_MS), 0)
  if (wavs[0] && run.length === 1 && ms >= SHORTEST_RUN_MS) return wavs[0]
  const pieces = wavs.map(wav => samplesIn(wav) ?? Buffer.alloc(0))
  return wavOf(...pieces, silentSound(Math.max(0, SHORTEST_RUN_MS - ms)))
}

function remove({ path }: Pick<Segment, 'path'>): void {
  try {
    patiently(() => rmSync(path, { force: true }))
  } catch (error) {
    console.warn('[Meeting] sound could not be removed:', error)
  }
}

const soundIn = ({ path }: Segment): Buffer => {
  const content = readFileSync(path)
  return content.subarray(content.indexOf('\n') + 1)
}

/** A label is never longer than this. */
const LABEL_BYTES = 4096

function labelIn(path: string): Label | null {
  const start = firstBytes(path, LABEL_BYTES)
  try {
    return JSON.parse(start.toString('utf8', 0, start.indexOf('\n')))
  } catch {
    // The crash came while the file was being written.
    return null
  }
}

export type SpeechLeft = Segment & Owner

/** The speech that the application has left when it ended, by meetings, as it was said. */
export function speechLeft(): Map<string, SpeechLeft[]> {
  const left = new Map<string, SpeechLeft[]>()
  const folder = whisperModelDir()
  if (!existsSync(folder)) return left
  for (const name of readdirSync(folder).filter(each => each.startsWith(SOUND))) {
    const path = join(folder, name)
    const label = labelIn(path)
    if (label) left.set(label.meetingId, [...(left.get(label.meetingId) ?? []), { ...label, path }])
    else remove({ path })
  }
  for (const segments of left.values()) segments.sort((one, other) => one.startOffsetMs - other.startOffsetMs)
  return left
}

/**
 * Removes the copies that a crash has left in the temporary folder. Others there belong to another user, or to a second
 * running copy of the application.
 */
export function removeCopies(segments: readonly SpeechLeft[]): void {
  for (const segment of segments) remove({ path: copyOf(segment) })
}

/** Removes the sound that is left of a deleted meeting. */
export const removeSpeech = (meetingId: string): void => speechLeft().get(meetingId)?.forEach(remove)
