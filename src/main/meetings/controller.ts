import { existsSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import type { MeetingDone, MeetingRow, MeetingSnapshot, TranscriptLine } from '../../contract/index.ts'
import { forUser } from '../errors/index.ts'
import { push } from '../messages/index.ts'
import { oneLine, replaceFile, writeWhenRoom } from '../storage/index.ts'
import { hearMeeting } from '../voice/index.ts'
import { getMainWindow } from '../window/index.ts'
import { doWork, unlessAborted } from '../work/index.ts'
import { hearCall } from './call/index.ts'
import { formatOffset, type MeetingFiles, openTranscript } from './files.ts'
import { draftMeetingMinutes, emptyMinutes, transcriptHasSpeech } from './minutes.ts'
import { askChief, cutOff, isEcho, mayCutIn, speakReply } from './questions.ts'
import { keepUnshown, updateMeeting } from './records.ts'
import { createSegmentQueue } from './segments.ts'
import {
  initialMeetingState,
  isLive,
  type MeetingEffect,
  type MeetingEvent,
  reduceMeeting,
  type TimerName,
  type Voice,
} from './state.ts'

/** At the longest time for a meeting, the page still has to send what is being said. */
const LAST_WORDS_MS = 3000
/** How many lines Kaelo reads before it answers a question. */
const TAIL_FOR_CHIEF = 20

/** What fails again and again is told once, until it goes well. */
type Lasting = 'transcription-failed' | 'transcript-unsaved' | 'names-missing'

/** The meeting of this moment, until its minutes are written. */
interface Meeting extends Pick<MeetingRow, 'id' | 'startedAt' | 'mode' | 'appId'> {
  title: string
  readonly files: MeetingFiles
  readonly transcript: ReturnType<typeof openTranscript>
  readonly lines: TranscriptLine[]
  readonly speech: ReturnType<typeof createSegmentQueue>
  readonly failing: Set<Lasting>
  /** Once nothing is recorded any more. */
  readonly over: AbortController
  /** Ends the recording as a piece of work. */
  readonly end: () => void
  endedAt: string | null
  isWindowClosed: boolean
  /** The microphone works without echo cancellation, and hears all of Kaelo's replies. */
  hearsEcho: boolean
  /** Stops recording what the call's application plays; null while nobody does. */
  leaveCall: (() => void) | null
  closing?: Pick<MeetingDone & { status: 'done' }, 'summaryLine' | 'actionItems' | 'minutesPath'>
}

let state = initialMeetingState
let meeting: Meeting | null = null
const timers = new Map<TimerName, NodeJS.Timeout>()

export const meetingPhase = () => state.phase

export const transcriptLines = (): TranscriptLine[] => meeting?.lines ?? []

export const snapshot = (): MeetingSnapshot => ({
  ...state,
  title: meeting?.title ?? '',
  windowClosed: meeting?.isWindowClosed ?? false,
  mode: meeting?.mode ?? null,
  appId: meeting?.appId ?? null,
  hearsCall: Boolean(meeting?.leaveCall),
})

/** Records from now on, with these files and this record; the others in a call only if everyone has agreed to that. */
export function beginMeeting(row: MeetingRow, files: MeetingFiles, withOthers: boolean): void {
  const { promise: ended, resolve: end } = Promise.withResolvers<void>()
  const begun: Meeting = {
    ...row,
    files,
    transcript: openTranscript(files.transcriptPath),
    lines: [],
    failing: new Set(),
    end,
    over: new AbortController(),
    leaveCall: null,
    isWindowClosed: false,
    hearsEcho: false,
    speech: createSegmentQueue({
      onText(voice, startOffsetMs, text) {
        begun.failing.delete('transcription-failed')
        dispatchMeeting({ type: 'segment', at: Date.now(), startOffsetMs, text, voice })
      },
      onFailure(voice, startOffsetMs, reason) {
        tellOnce(begun, 'transcription-failed', reason)
        dispatchMeeting({ type: 'sttFailed', at: Date.now(), startOffsetMs, voice })
      },
    }),
  }
  meeting = begun
  const isCall = row.mode === 'virtual'
  if (isCall && withOthers) begun.leaveCall = joinCall(begun)
  void doWork({ name: `The recording of “${row.title}”` }, () => ended)
  dispatchMeeting({ type: 'start', at: Date.now(), meetingId: row.id })
  if (isCall && !withOthers) dispatchMeeting({ type: 'appAudioLost', at: Date.now(), reason: null })
}

const joinCall = (current: Meeting) =>
  hearCall(current, {
    onSegment: current.speech.enqueueSegment,
    onLost(reason) {
      current.leaveCall = null
      current.isWindowClosed = false
      dispatchMeeting({ type: 'appAudioLost', at: Date.now(), reason })
      // The others are now heard by the microphone, if at all.
      current.hearsEcho = true
      push(getMainWindow(), 'meeting:captureRestart', { echoCancellation: false })
    },
    onNamesMissing: reason => tellOnce(current, 'names-missing', reason),
    onWindow(isThere) {
      current.isWindowClosed = !isThere
      push(getMainWindow(), isThere ? 'meeting:windowRestored' : 'meeting:windowClosed')
    },
  })

/** Speech of the user's own microphone. */
export function hearSegment(wavB64: string, startOffsetMs: number, isForKaelo?: boolean): void {
  if (!meeting || isEcho(Date.parse(meeting.startedAt) + startOffsetMs)) return
  if (isForKaelo) dispatchMeeting({ type: 'questionHeard', at: Date.now() })
  meeting.speech.enqueueSegment({ lane: 'you', isForKaelo }, startOffsetMs, Buffer.from(wavB64, 'base64'))
  if (isForKaelo) meeting.speech.inTurn(() => dispatchMeeting({ type: 'questionOver', at: Date.now() }))
}

/** Somebody begins to speak, who may cut a reply off: but no reply may end itself. */
export function hearSpeech(): void {
  const canCutIn = !meeting?.hearsEcho && mayCutIn()
  dispatchMeeting({ type: 'speechStart', at: Date.now(), mayCutIn: canCutIn })
}

/** Gives the current meeting an event, and does what follows from it. */
export function dispatchMeeting(event: MeetingEvent): void {
  const { phase: before } = state
  const current = meeting
  const [next, ...effects] = reduceMeeting(state, event)
  state = next
  for (const effect of effects) {
    try {
      if (current) perform(effect, current, 'voice' in event ? event.voice : null)
    } catch (error) {
      console.error(`[Meeting] effect '${effect.kind}' failed:`, error)
    }
  }
  if (next.phase === before) return
  console.log(`[Meeting] ${before} → ${next.phase} (${event.type})`)
  if (isLive(next.phase) !== isLive(before)) hearMeeting(isLive(next.phase))
  if (!isLive(next.phase)) {
    current?.end()
    current?.over.abort()
  }
  if (current && next.phase === 'processing') record(current, 'processing')
}

function perform(effect: MeetingEffect, current: Meeting, voice: Voice | null): void {
  const window = getMainWindow()
  switch (effect.kind) {
    case 'startCapture':
      push(window, 'meeting:captureStart')
      break
    case 'stopCapture':
      push(window, 'meeting:captureStop')
      current.leaveCall?.()
      current.leaveCall = null
      break
    case 'broadcastState':
      push(window, 'meeting:stateChanged', snapshot())
      break
    case 'announce':
      push(window, 'meeting:announce', { reason: effect.reason })
      break
    case 'appendLine': {
      const line = oneLine(`${voice ? linePrefix(current, voice) : ''}${effect.text}`)
      const append = () => appendLine(current, effect.offsetMs, line)
      if (effect.inTurn) current.speech.inTurn(append)
      else append()
      break
    }
    case 'armTimer':
      clearTimeout(timers.get(effect.timer))
      timers.set(effect.timer, setTimeout(fire, effect.ms, effect.timer))
      break
    case 'clearTimer':
      clearTimeout(timers.get(effect.timer))
      break
    case 'askChief': {
      const { id: meetingId, title, over } = current
      const lines = current.lines
        .slice(-TAIL_FOR_CHIEF)
        .map(({ offsetMs, line }) => `[${formatOffset(offsetMs)}] ${line}`)
      const { question } = effect
      void askChief({ meetingId, title, lines, question, signal: over.signal }).then(event => {
        if (meeting === current) dispatchMeeting(event)
      })
      break
    }
    case 'speakReply':
      void speakReply(effect.text)
      break
    case 'cancelSpeech':
      cutOff(effect.since)
      break
    case 'draftMinutes':
      void runMinutes(current, effect.isCutOff)
      break
    case 'finalize':
      finalize(current, effect.status, effect.error)
  }
}

/** Only a call has more than one side. */
function linePrefix({ mode }: Meeting, { lane, maybeName }: Voice): string {
  if (mode !== 'virtual') return ''
  if (lane === 'you') return '[You] '
  return maybeName ? `[Meeting · maybe: ${maybeName}] ` : '[Meeting] '
}

const TIMERS = {
  warn: { type: 'warn' },
  cap: { type: 'stop', reason: 'cap' },
  question: { type: 'questionTimeout' },
  barge: { type: 'bargeInSustained' },
} as const

const fire = (timer: TimerName) => dispatchMeeting({ ...TIMERS[timer], at: Date.now() })

function tellOnce({ failing }: Meeting, what: Lasting, reason: string): void {
  if (!failing.has(what)) push(getMainWindow(), 'meeting:announce', { reason: `${what}: ${reason}` })
  failing.add(what)
}

function appendLine(current: Meeting, offsetMs: number, line: string): void {
  current.transcript.add(offsetMs, line)
  saveTranscript(current)
  current.lines.push({ offsetMs, line })
  push(getMainWindow(), 'meeting:transcriptLine', { offsetMs, line })
}

function saveTranscript(current: Meeting): void {
  const write = () => {
    try {
      current.transcript.write()
      if (current.failing.delete('transcript-unsaved')) {
        push(getMainWindow(), 'meeting:announce', { reason: 'transcript-saved' })
      }
    } catch (error) {
      const reason = forUser(error, 'meeting: transcript')
      const sentence = reason.replace(' and try again.', ': the text is then saved by itself.')
      tellOnce(current, 'transcript-unsaved', sentence)
      throw error
    }
  }
  try {
    writeWhenRoom(`the transcript of “${current.title}”`, write)
  } catch {
    // Told above. It follows with the next line.
  }
}

/** Writes the minutes once all that was said is written down. */
async function runMinutes(current: Meeting, isCutOff: boolean): Promise<void> {
  const { id, title, speech } = current
  const outcome = await doWork({ name: `The minutes of “${title}”`, taskId: id }, async signal => {
    try {
      if (isCutOff) await sleep(LAST_WORDS_MS, undefined, { signal })
      await unlessAborted(speech.drained(), signal)
      await writeMinutes(current, signal)
      return { type: 'minutesReady' } as const
    } catch (error) {
      const reason = signal.aborted ? STOPPED : forUser(error, 'meeting: minutes')
      return { type: 'minutesFailed', error: reason } as const
    }
  })
  dispatchMeeting({ ...outcome, at: Date.now() })
}

const STOPPED = 'You ended them before they were written.'

async function writeMinutes(current: Meeting, signal: AbortSignal): Promise<void> {
  const { files, title } = current
  const transcript = current.transcript.read()
  if (!transcriptHasSpeech(transcript)) {
    replaceFile(files.minutesPath, emptyMinutes(title))
    // The file says no more than this line.
    current.closing = { summaryLine: `Meeting "${title}" — ${NOTHING}`, actionItems: [], minutesPath: null }
    return
  }
  const { minutesMd, suggestedTitle, actionItems } = await draftMeetingMinutes(transcript, title, signal)
  const { minutesPath } = files
  // Nobody drafts them a second time.
  const isWritten = writeWhenRoom(`the minutes of “${title}”`, () => {
    replaceFile(minutesPath, minutesMd)
    updateMeeting(current.id, { minutesPath })
  })
  current.title = suggestedTitle ?? title
  const ready = actionItems.length > 0 ? 'minutes and action items are ready.' : 'the minutes are ready.'
  const summaryLine = `Meeting "${current.title}" — ${isWritten ? ready : NO_ROOM}`
  current.closing = { summaryLine, actionItems, minutesPath: isWritten ? minutesPath : null }
}

const NO_ROOM =
  'the disk is full. Make room on it: the minutes are then saved by themselves, and stand in Settings → Workspace.'
const NOTHING = 'no speech was transcribed, so there is nothing to summarise.'

function finalize(current: Meeting, status: MeetingDone['status'], error?: string): void {
  saveTranscript(current)
  record(current, status)
  meeting = null
  current.speech.drop()
  const { id: meetingId, title, closing } = current
  const { transcriptPath } = current.files
  const done: MeetingDone = closing
    ? { meetingId, status: 'done', title, transcriptPath, ...closing }
    : { meetingId, status: status === 'aborted' ? status : 'error', title, error }
  push(getMainWindow(), 'meeting:done', done)
  // When the application ends, the settings tell.
  if (status !== 'aborted') writeWhenRoom(`the end of “${title}”`, () => keepUnshown(done))
}

function record(current: Meeting, status: MeetingRow['status']): void {
  current.endedAt ??= new Date().toISOString()
  const { id, title, endedAt, files } = current
  try {
    writeWhenRoom(`the record of “${title}”`, () => {
      const minutesPath = existsSync(files.minutesPath) ? files.minutesPath : null
      updateMeeting(id, { title, status, endedAt, minutesPath })
    })
  } catch (error) {
    // The next start puts it right.
    console.error('[Meeting] its record could not be written:', error)
  }
}
