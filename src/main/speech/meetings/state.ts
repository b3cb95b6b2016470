import type { MeetingAnnouncement, MeetingPhase } from '../../../contract/index.ts'
import { isOnlyStop } from '../../../contract/words.ts'
import { CHIEF_NAME } from '../../frame/storage/index.ts'
import { MARKS, UNSPOKEN } from './transcriptMarks.ts'

const MAX_MEETING_MS = 3 * 3_600_000
const MEETING_WARN_MS = MAX_MEETING_MS - 15 * 60_000
const MEETING_INVOKE_WINDOW_MS = 10_000
/** If somebody is speaking when the time for a question is over, it is extended by this. */
const HEARING_OUT_MS = 1000
const BARGE_IN_SUSTAIN_MS = 600
/** Whoever began earlier could have been the reply's own echo. The page needs a second to notice that this has ended. */
const HEARD_ON_MS = 1500

export interface MeetingState {
  readonly phase: MeetingPhase
  readonly meetingId: string | null
  /** Milliseconds since the epoch. */
  readonly startedAt: number | null
  /** Whether the user was told that the longest time for a meeting is nearly over. */
  readonly warned: boolean
  /** Whether somebody is speaking into the user's microphone. */
  readonly isSpeech?: boolean
  /** In the phase "speakingReply": whether the microphone no longer hears the reply, so that speech interrupts it. */
  readonly canCutIn?: boolean
  /** In the phase "awaitingReply": whether the question has been understood and passed on to Kaelo. */
  readonly isAsked?: boolean
}

/** Whose words they are. */
export interface Voice {
  /** The user's own microphone, or what a call's application plays. */
  readonly lane: 'you' | 'meeting'
  /** Who seems to speak in the call. */
  readonly maybeName?: string | undefined
  /** Whether it was said after Kaelo was called. */
  readonly isForKaelo?: boolean | undefined
  /** Whether Kaelo could be heard at the same time. */
  readonly isOverReply?: boolean | undefined
  /** The answer of Kaelo that the microphone could hear as well, counted from the meeting's first. */
  readonly echoOf?: number | undefined
}

/** `at` is when it happened, in milliseconds since the epoch. */
export type MeetingEvent = { readonly at: number } & (
  | { readonly type: 'start'; readonly meetingId: string }
  | { readonly type: 'stop'; readonly reason: 'user' | 'cap' | 'quit' }
  | { readonly type: 'warn' | 'minutesReady' }
  | { readonly type: 'segment'; readonly startOffsetMs: number; readonly text: string; readonly voice: Voice }
  | { readonly type: 'sttFailed'; readonly startOffsetMs: number; readonly voice: Voice }
  /** The reason is a sentence for the user; null if they have chosen this themselves. */
  | { readonly type: 'appAudioLost'; readonly reason: string | null }
  /** The microphone is gone, or there is one again. */
  | { readonly type: 'microphone'; readonly isThere: boolean }
  | { readonly type: 'minutesFailed'; readonly error: string }
  /** Somebody wants to ask Kaelo something, by its phrase or by a click. */
  | { readonly type: 'called' }
  | { readonly type: 'questionTimeout' }
  /** The question was recorded. Turning it into text can take long. */
  | { readonly type: 'questionHeard' }
  /** The question's text is complete, or there is none if it couldn't be understood. */
  | { readonly type: 'questionOver' }
  | { readonly type: 'replyReady'; readonly text: string; readonly isSpoken: boolean }
  | { readonly type: 'replyFailed'; readonly error: string }
  /** The reply has been spoken to its end, or can't be spoken. */
  | { readonly type: 'replyOver' }
  /** The microphone has learned to leave the reply out. */
  | { readonly type: 'echoLearned' }
  | { readonly type: 'speechStart' | 'speechEnd' | 'bargeInSustained' }
  /** The user doesn't want to hear the reply. */
  | { readonly type: 'hushed' }
)

export type TimerName = 'warn' | 'cap' | 'question' | 'barge'

export type MeetingEffect =
  | { readonly kind: 'startCapture' | 'stopCapture' | 'cancelSpeech' | 'broadcastState' }
  /** With `inTurn`, the line waits until everything that was said before it is written down. */
  | { readonly kind: 'appendLine'; readonly offsetMs: number; readonly text: string; readonly inTurn?: true }
  | { readonly kind: 'armTimer'; readonly timer: TimerName; readonly ms: number }
  | { readonly kind: 'clearTimer'; readonly timer: TimerName }
  | { readonly kind: 'askChief'; readonly question: string }
  | { readonly kind: 'speakReply'; readonly text: string }
  /** With `isCutOff`, the page still has to send what it was recording. */
  | { readonly kind: 'draftMinutes'; readonly isCutOff: boolean }
  | { readonly kind: 'finalize'; readonly status: 'done' | 'error' | 'aborted'; readonly error?: string }
  | { readonly kind: 'announce'; readonly reason: MeetingAnnouncement }

export const initialMeetingState: MeetingState = {
  phase: 'idle',
  meetingId: null,
  startedAt: null,
  warned: false,
}

/** Whether a meeting is being recorded. */
export const isLive = (phase: MeetingPhase): boolean => phase !== 'idle' && phase !== 'processing'

const broadcastState = { kind: 'broadcastState' } as const

type Next = readonly [MeetingState, ...MeetingEffect[]]

/** What follows from an event, and what has to be done for it, in this order. One that doesn't fit changes nothing. */
export function reduceMeeting(state: MeetingState, event: MeetingEvent): Next {
  const { phase } = state
  switch (event.type) {
    case 'start':
      if (isLive(phase)) return [state]
      return [
        { phase: 'recording', meetingId: event.meetingId, startedAt: event.at, warned: false },
        { kind: 'startCapture' },
        { kind: 'armTimer', timer: 'warn', ms: MEETING_WARN_MS },
        { kind: 'armTimer', timer: 'cap', ms: MAX_MEETING_MS },
        broadcastState,
      ]
    case 'stop':
      return isLive(phase) ? stopped(state, event.at, event.reason) : [state]
    case 'warn':
      if (!isLive(phase) || state.warned) return [state]
      return [
        { ...state, warned: true },
        { kind: 'announce', reason: 'meeting-cap-warning' },
        mark(state, event.at, MARKS.warning),
        broadcastState,
      ]
    case 'segment':
    case 'sttFailed': {
      if (phase === 'idle') return [state]
      const text = event.type === 'segment' ? event.text : MARKS.inaudible
      if (event.type === 'segment' && event.voice.isForKaelo && phase === 'awaitingReply') {
        return [
          { ...state, isAsked: true },
          { kind: 'appendLine', offsetMs: event.startOffsetMs, text: `[invocation] ${text}` },
          { kind: 'askChief', question: text },
        ]
      }
      const line = { kind: 'appendLine', offsetMs: event.startOffsetMs, text } as const
      if (!event.voice.isOverReply || !isOnlyStop(text)) return [state, line]
      const [next, ...effects] = answering(state, { type: 'hushed', at: event.at })
      return [next, line, ...effects]
    }
    case 'appAudioLost': {
      if (!isLive(phase)) return [state]
      const line = { ...mark(state, event.at, MARKS.callLost), inTurn: true } as const
      if (event.reason === null) return [state, line, broadcastState]
      const reason = `meeting-audio-lost: ${event.reason}` as const
      return [state, { kind: 'announce', reason }, line, broadcastState]
    }
    case 'microphone': {
      if (!isLive(phase)) return [state]
      const text = event.isThere ? MARKS.hears : MARKS.deaf
      return [state, { ...mark(state, event.at, text), inTurn: true }]
    }
    case 'minutesReady':
      if (phase !== 'processing') return [state]
      return [initialMeetingState, { kind: 'finalize', status: 'done' }, broadcastState]
    case 'minutesFailed':
      if (phase !== 'processing') return [state]
      return [
        initialMeetingState,
        { kind: 'finalize', status: 'error', error: event.error },
        { kind: 'announce', reason: `minutes-failed: ${event.error}` },
        broadcastState,
      ]
    default:
      return isLive(phase) ? answering(state, event) : [state]
  }
}

type OfQuestion = Exclude<
  MeetingEvent,
  {
    type:
      | 'start'
      | 'stop'
      | 'warn'
      | 'segment'
      | 'sttFailed'
      | 'appAudioLost'
      | 'microphone'
      | 'minutesReady'
      | 'minutesFailed'
  }
>

/**
 * What follows from an event that has to do with a question to Kaelo. There is one question at a time, up to the end of
 * the reply.
 */
function answering(state: MeetingState, event: OfQuestion): Next {
  const { phase, isSpeech, isAsked } = state
  const recording: MeetingState = { ...state, phase: 'recording', isAsked: false, canCutIn: false }
  switch (event.type) {
    case 'called':
      if (phase !== 'recording') return [state]
      return [
        { ...state, phase: 'awaitingQuestion' },
        { kind: 'armTimer', timer: 'question', ms: MEETING_INVOKE_WINDOW_MS },
        broadcastState,
      ]
    case 'questionTimeout':
      if (phase !== 'awaitingQuestion') return [state]
      return isSpeech
        ? [state, { kind: 'armTimer', timer: 'question', ms: HEARING_OUT_MS }]
        : [recording, { kind: 'announce', reason: 'invoke-timeout' }, broadcastState]
    case 'questionHeard':
      if (phase !== 'awaitingQuestion') return [state]
      return [{ ...state, phase: 'awaitingReply' }, { kind: 'clearTimer', timer: 'question' }, broadcastState]
    case 'questionOver':
      if (phase !== 'awaitingReply' || isAsked) return [state]
      return [recording, { kind: 'announce', reason: 'invoke-timeout' }, broadcastState]
    case 'replyReady': {
      if (phase !== 'awaitingReply') return [state]
      const who = event.isSpoken ? `[${CHIEF_NAME}]` : UNSPOKEN
      const line = mark(state, event.at, `${who} ${event.text}`)
      if (!event.isSpoken) return [recording, line, broadcastState]
      return [
        { ...recording, phase: 'speakingReply' },
        line,
        { kind: 'speakReply', text: event.text },
        broadcastState,
      ]
    }
    case 'replyFailed':
      if (phase !== 'awaitingReply') return [state]
      return [recording, { kind: 'announce', reason: `invoke-failed: ${event.error}` }, broadcastState]
    case 'replyOver':
      if (phase !== 'speakingReply') return [state]
      return [recording, { kind: 'clearTimer', timer: 'barge' }, broadcastState]
    case 'echoLearned':
      if (phase !== 'speakingReply') return [state]
      return [
        { ...state, canCutIn: true },
        ...(isSpeech ? [{ kind: 'armTimer', timer: 'barge', ms: HEARD_ON_MS } as const] : []),
      ]
    case 'speechStart':
      return [
        { ...state, isSpeech: true },
        ...(state.canCutIn ? [{ kind: 'armTimer', timer: 'barge', ms: BARGE_IN_SUSTAIN_MS } as const] : []),
      ]
    case 'speechEnd':
      return [
        { ...state, isSpeech: false },
        { kind: 'clearTimer', timer: 'barge' },
      ]
    case 'bargeInSustained':
    case 'hushed':
      if (phase !== 'speakingReply') return [state]
      return [recording, { kind: 'clearTimer', timer: 'barge' }, { kind: 'cancelSpeech' }, broadcastState]
  }
}

function stopped(state: MeetingState, at: number, reason: 'user' | 'cap' | 'quit'): Next {
  const ending: MeetingEffect[] = [
    { kind: 'stopCapture' },
    { kind: 'clearTimer', timer: 'warn' },
    { kind: 'clearTimer', timer: 'cap' },
    { kind: 'clearTimer', timer: 'question' },
    { kind: 'clearTimer', timer: 'barge' },
  ]
  if (state.phase === 'speakingReply') ending.push({ kind: 'cancelSpeech' })
  if (reason === 'quit') return [initialMeetingState, ...ending, { kind: 'finalize', status: 'aborted' }]
  const isCutOff = reason === 'cap'
  if (isCutOff) ending.push(mark(state, at, MARKS.limit))
  return [{ ...state, phase: 'processing' }, ...ending, broadcastState, { kind: 'draftMinutes', isCutOff }]
}

const mark = ({ startedAt }: MeetingState, at: number, text: string) =>
  ({ kind: 'appendLine', offsetMs: at - (startedAt ?? at), text }) as const
