import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { MeetingDone, MeetingRow } from '../../../contract/index.ts'
import { ExplainedError, forUser } from '../../frame/errors/index.ts'
import { push } from '../../frame/messages/index.ts'
import { replaceFile, writeWhenRoom } from '../../frame/storage/index.ts'
import { clipLine } from '../../frame/text/index.ts'
import { getMainWindow } from '../../frame/window/index.ts'
import { cancelTask, doWork } from '../../frame/work/index.ts'
import { tellMeeting } from '../../records/conversations/index.ts'
import { shownSession } from '../voice/index.ts'
import { minutesBeside, openTranscript } from './files.ts'
import { draftMeetingMinutes, emptyMinutes, isMinutes, transcriptHasSpeech } from './minutes.ts'
import { forgetUnshown, getMeeting, keepUnshown, listUnshown, updateMeeting } from './records.ts'
import type { Scribe } from './scribe.ts'
import { removeSpeech, speechLeft } from './segments.ts'
import { withoutUnspoken } from './transcriptMarks.ts'

interface Rest {
  readonly speech: Scribe['speech']
  readonly over: Promise<void>
}

/** By meeting: what its record doesn't hold yet, since the disk is full. */
const unrecorded = new Map<string, Parameters<typeof updateMeeting>[1]>()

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

interface Order {
  /** That of a meeting which was recorded just now. Absent where the user asks for the minutes. */
  readonly scribe?: Pick<Scribe, 'read'>
  /** The user was told that no vendor gets the text. */
  readonly staysLocal: boolean
}

/**
 * Writes the minutes of a meeting that has ended, tells how that went, and answers the same; null where the meeting was
 * deleted meanwhile. Whoever asks while they are being written waits for the same ones.
 */
export function writeMinutes(id: string, order: Order): Promise<MeetingDone | null> {
  const known = writing.get(id)
  if (known) return known
  const written = write(id, order).finally(() => writing.delete(id))
  writing.set(id, written)
  return written
}

async function write(id: string, order: Order): Promise<MeetingDone | null> {
  await rests.get(id)?.over
  const meeting = getMeeting(id)
  if (!meeting) return null
  recordMeeting(id, { status: 'processing' })
  const { title, transcriptPath } = meeting
  const end = await doWork(
    { name: `The minutes of “${title}”`, taskId: id },
    async (signal): Promise<MeetingDone> => {
      try {
        // Others may get the minutes.
        const transcript = withoutUnspoken((order.scribe ?? openTranscript(transcriptPath)).read())
        return {
          meetingId: id,
          status: 'done',
          transcriptPath,
          ...(await draft(meeting, transcript, signal, order)),
        }
      } catch (failure) {
        const error = signal.aborted ? STOPPED : forUser(failure, 'meeting: minutes')
        return { meetingId: id, status: 'error', title, error }
      }
    },
  )
  if (!getMeeting(id)) return null
  recordMeeting(id, { title: end.title, status: end.status })
  push(getMainWindow(), 'meeting:done', end)
  tellEnd(end)
  return end
}

/** Tells the chat how a meeting has ended, or keeps that for one that isn't open yet. */
export const tellEnd = (end: MeetingDone): unknown =>
  writeWhenRoom(`the end of the meeting ${end.meetingId}`, () => {
    keepUnshown(end)
    tellUnshown()
  })

/** Tells the chat of the meetings that have ended while none was open. */
export function tellUnshown(session = shownSession()): void {
  if (!session) return
  for (const end of listUnshown()) {
    tellMeeting(session, end)
    forgetUnshown(end.meetingId)
  }
}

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
  { scribe, staysLocal }: Order,
): Promise<Drafted> {
  const minutesPath = minutesBeside(transcriptPath)
  const hasSpeech = transcriptHasSpeech(transcript)
  // Who asks for them all the same gets them of what there is.
  if ((scribe || !hasSpeech) && speechLeft().has(id)) throw new ExplainedError(UNWRITTEN)
  if (!hasSpeech) {
    replaceFile(minutesPath, emptyMinutes(title))
    recordMeeting(id, { minutesPath })
    // The file would say nothing more, so it isn't offered.
    return { title, summaryLine: `Meeting "${title}" — ${NOTHING}`, actionItems: [], minutesPath: null }
  }
  const minutes = await draftMeetingMinutes(transcript, title, signal, staysLocal)
  const { minutesMd, suggestedTitle, actionItems } = minutes
  if (!isMinutes(minutes)) {
    replaceFile(join(transcriptPath, '..', ANSWER), minutesMd)
    throw new ExplainedError(`The model answered this instead: “${clipLine(minutesMd, 200)}” ${KEPT}`)
  }
  const name = suggestedTitle ?? title
  const ready = actionItems.length > 0 ? 'minutes and action items are ready.' : 'the minutes are ready.'
  const drafted = { title: name, summaryLine: `Meeting "${name}" — ${ready}`, actionItems, minutesPath }
  // They can't be drafted a second time, so on a full disk they are kept until there is room.
  let hasWaited = false
  hasWaited = !writeWhenRoom(`the minutes of the meeting ${id}`, () => {
    replaceFile(minutesPath, minutesMd)
    recordMeeting(id, { minutesPath })
    if (hasWaited) tellEnd({ meetingId: id, status: 'done', transcriptPath, ...drafted })
  })
  return hasWaited
    ? { ...drafted, summaryLine: `Meeting "${name}" — ${NO_ROOM}`, minutesPath: null }
    : drafted
}

const UNWRITTEN =
  'Not all that was said is written down yet, since the speech program or its model is missing. Put it back and start DuvevOV again, then have the minutes written.'
const ANSWER = 'answer.md'
const KEPT = `It is kept in ${ANSWER}, beside the transcript.`
const NO_ROOM =
  'the disk is full. Make room on it: the minutes are then saved by themselves, and stand in Settings → Workspace.'
const NOTHING = 'no speech was transcribed, so there is nothing to summarise.'

export function recordMeeting(id: string, change: Parameters<typeof updateMeeting>[1]): void {
  const all = { ...unrecorded.get(id), ...change }
  unrecorded.set(id, all)
  try {
    writeWhenRoom(`the record of the meeting ${id}`, () => {
      updateMeeting(id, all)
      unrecorded.delete(id)
    })
  } catch (error) {
    // The next start puts it right.
    console.error('[Meeting] its record could not be written:', error)
  }
}

/** Ends what is still being done for a meeting that is deleted. */
export function forgetSpeech(id: string): void {
  rests.get(id)?.speech.drop()
  removeSpeech(id)
  cancelTask(id)
}
