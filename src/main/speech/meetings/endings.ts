import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { MeetingDone, MeetingRow } from '../../../contract/index.ts'
import { ExplainedError, forUser } from '../../frame/errors/index.ts'
import { push } from '../../frame/messages/index.ts'
import { replaceFile, writeWhenRoom } from '../../frame/storage/index.ts'
import { clipLine } from '../../frame/text/index.ts'
import { getMainWindow } from '../../frame/window/index.ts'
import { cancelTask, doWork } from '../../frame/work/index.ts'
import { minutesBeside, openTranscript } from './files.ts'
import { draftMeetingMinutes, emptyMinutes, isMinutes, transcriptHasSpeech } from './minutes.ts'
import { getMeeting, keepUnshown, updateMeeting } from './records.ts'
import type { Scribe } from './scribe.ts'
import { removeSpeech } from './segments.ts'

interface Rest {
  readonly speech: Scribe['speech']
  readonly over: Promise<void>
}

/** What was said in meetings that have ended and isn't written down yet, by their ids. */
const rests = new Map<string, Rest>()

export const isSpeechLeft = (id: string | null): boolean => rests.has(id ?? '')
export const isAnySpeechLeft = (): boolean => rests.size > 0

/** Ends once all that was said in a meeting is written down. For `moreInMs`, the page may still send more. */
export function writeDownRest(
  { id, title }: Pick<MeetingRow, 'id' | 'title'>,
  speech: Scribe['speech'],
  moreInMs = 0,
): Promise<void> {
  const over = doWork({ name: `The transcript of “${title}”` }, async () => {
    if (moreInMs) await sleep(moreInMs)
    await speech.drained()
  }).finally(() => rests.delete(id))
  rests.set(id, { speech, over })
  return over
}

const writing = new Map<string, Promise<MeetingDone | null>>()

/**
 * Writes the minutes of a meeting that has ended, tells how that went, and answers the same; null where the meeting was
 * deleted meanwhile. Whoever asks while they are being written waits for the same ones.
 */
export function writeMinutes(id: string, read?: Scribe['read']): Promise<MeetingDone | null> {
  const known = writing.get(id)
  if (known) return known
  const written = write(id, read).finally(() => writing.delete(id))
  writing.set(id, written)
  return written
}

async function write(id: string, read?: Scribe['read']): Promise<MeetingDone | null> {
  await rests.get(id)?.over
  const meeting = getMeeting(id)
  if (!meeting) return null
  record(id, { status: 'processing' })
  const { title, transcriptPath } = meeting
  const end = await doWork(
    { name: `The minutes of “${title}”`, taskId: id },
    async (signal): Promise<MeetingDone> => {
      try {
        const transcript = (read ?? openTranscript(transcriptPath).read)()
        return {
          meetingId: id,
          status: 'done',
          transcriptPath,
          ...(await draft(meeting, transcript, signal)),
        }
      } catch (failure) {
        const error = signal.aborted ? STOPPED : forUser(failure, 'meeting: minutes')
        return { meetingId: id, status: 'error', title, error }
      }
    },
  )
  if (!getMeeting(id)) return null
  const minutesPath = minutesBeside(transcriptPath)
  record(id, {
    title: end.title,
    status: end.status,
    minutesPath: existsSync(minutesPath) ? minutesPath : null,
  })
  push(getMainWindow(), 'meeting:done', end)
  keepEnd(end)
  return end
}

/** Kept for a chat that isn't open yet. */
export const keepEnd = (end: MeetingDone): unknown =>
  writeWhenRoom(`the end of the meeting ${end.meetingId}`, () => keepUnshown(end))

/** Why a meeting has no minutes. */
export const CUT_OFF = {
  aborted: 'DuvevOV ended in the middle of it. What was said until then is kept in the transcript.',
  killed:
    'DuvevOV was ended in the middle of it. The transcript is kept, but the last words before that may be missing.',
  error: 'DuvevOV ended while they were being written. The transcript is there.',
} as const

const STOPPED = 'You ended them before they were written.'

type Drafted = Pick<MeetingDone & { status: 'done' }, 'title' | 'summaryLine' | 'actionItems' | 'minutesPath'>

async function draft(
  { id, title, transcriptPath }: MeetingRow,
  transcript: string,
  signal: AbortSignal,
): Promise<Drafted> {
  const minutesPath = minutesBeside(transcriptPath)
  if (!transcriptHasSpeech(transcript)) {
    replaceFile(minutesPath, emptyMinutes(title))
    // The file would say nothing more, so it isn't offered.
    return { title, summaryLine: `Meeting "${title}" — ${NOTHING}`, actionItems: [], minutesPath: null }
  }
  const minutes = await draftMeetingMinutes(transcript, title, signal)
  const { minutesMd, suggestedTitle, actionItems } = minutes
  if (!isMinutes(minutes)) {
    replaceFile(join(transcriptPath, '..', ANSWER), minutesMd)
    throw new ExplainedError(`The model answered this instead: “${clipLine(minutesMd, 200)}” ${KEPT}`)
  }
  // They can't be drafted a second time, so on a full disk they are kept until there is room.
  const isWritten = writeWhenRoom(`the minutes of the meeting ${id}`, () => {
    replaceFile(minutesPath, minutesMd)
    updateMeeting(id, { minutesPath })
  })
  const name = suggestedTitle ?? title
  const ready = actionItems.length > 0 ? 'minutes and action items are ready.' : 'the minutes are ready.'
  return {
    title: name,
    summaryLine: `Meeting "${name}" — ${isWritten ? ready : NO_ROOM}`,
    actionItems,
    minutesPath: isWritten ? minutesPath : null,
  }
}

const ANSWER = 'answer.md'
const KEPT = `It is kept in ${ANSWER}, beside the transcript.`
const NO_ROOM =
  'the disk is full. Make room on it: the minutes are then saved by themselves, and stand in Settings → Workspace.'
const NOTHING = 'no speech was transcribed, so there is nothing to summarise.'

export function record(id: string, change: Parameters<typeof updateMeeting>[1]): void {
  try {
    writeWhenRoom(`the record of the meeting ${id}`, () => updateMeeting(id, change))
  } catch (error) {
    // The next start puts it right.
    console.error('[Meeting] its record could not be written:', error)
  }
}

/** Ends what is still being done for a meeting that is deleted. */
export function forgetMeeting(id: string): void {
  rests.get(id)?.speech.drop()
  removeSpeech(id)
  cancelTask(id)
}
