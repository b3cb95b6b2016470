import type { MeetingAnnouncement, MeetingPhase } from '../../contract/index.ts'

const MAX_MEETING_MS = 3 * 3_600_000
const MEETING_WARN_MS = MAX_MEETING_MS - 15 * 60_000

export interface MeetingState {
  readonly phase: MeetingPhase
  readonly meetingId: string | null
  /** Milliseconds since the epoch. */
  readonly startedAt: number | null
  /** The user knows that the longest time for a meeting is nearly over. */
  readonly warned: boolean
}

/** Whose words they are. */
export interface Voice {
  /** The user's own microphone, or what a call's application plays. */
  readonly lane: 'you' | 'meeting'
  /** Who seems to speak in the call. */
  readonly maybeName?: string | undefined
}

/** `at` is when it happened, in milliseconds since the epoch. */
export type MeetingEvent = { readonly at: number } & (
  | { readonly type: 'start'; readonly meetingId: string }
  | { readonly type: 'stop'; readonly reason: 'user' | 'cap' | 'quit' }
  | { readonly type: 'warn' | 'minutesReady' }
  | { readonly type: 'segment'; readonly startOffsetMs: number; readonly text: string; readonly voice: Voice }
  | { readonly type: 'sttFailed'; readonly startOffsetMs: number; readonly voice: Voice }
  /** The reason is a sentence for the user, unless they know it. */
  | { readonly type: 'appAudioLost'; readonly reason: string | null }
  | { readonly type: 'minutesFailed'; readonly error: string }
)

export type TimerName = 'warn' | 'cap'

export type MeetingEffect =
  | { readonly kind: 'startCapture' | 'stopCapture' | 'broadcastState' }
  /** With `inTurn`, it follows what has been said until now and isn't written down yet. */
  | { readonly kind: 'appendLine'; readonly offsetMs: number; readonly text: string; readonly inTurn?: true }
  | { readonly kind: 'armTimer'; readonly timer: TimerName; readonly ms: number }
  | { readonly kind: 'clearTimer'; readonly timer: TimerName }
  /** With `isCutOff`, the page still has to send what is being said. */
  | { readonly kind: 'draftMinutes'; readonly isCutOff: boolean }
  | { readonly kind: 'finalize'; readonly status: 'done' | 'error' | 'aborted'; readonly error?: string }
  | { readonly kind: 'announce'; readonly reason: MeetingAnnouncement }

/** What stands in the transcript without anybody having said it. */
export const MARKS = {
  inaudible: '[inaudible — STT error]',
  warning: '[15 minutes to the 3h limit]',
  limit: '[meeting stopped — 3h limit]',
  callLost: '[meeting audio lost — your side only]',
} as const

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
      if (phase !== 'idle') return [state]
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
      return [state, { kind: 'appendLine', offsetMs: event.startOffsetMs, text }]
    }
    case 'appAudioLost': {
      if (!isLive(phase)) return [state]
      const line = { ...mark(state, event.at, MARKS.callLost), inTurn: true } as const
      if (event.reason === null) return [state, line, broadcastState]
      const reason = `meeting-audio-lost: ${event.reason}` as const
      return [state, { kind: 'announce', reason }, line, broadcastState]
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
  }
}

function stopped(state: MeetingState, at: number, reason: 'user' | 'cap' | 'quit'): Next {
  const ending: MeetingEffect[] = [
    { kind: 'stopCapture' },
    { kind: 'clearTimer', timer: 'warn' },
    { kind: 'clearTimer', timer: 'cap' },
  ]
  if (reason === 'quit') return [initialMeetingState, ...ending, { kind: 'finalize', status: 'aborted' }]
  const isCutOff = reason === 'cap'
  if (isCutOff) ending.push(mark(state, at, MARKS.limit))
  return [{ ...state, phase: 'processing' }, ...ending, broadcastState, { kind: 'draftMinutes', isCutOff }]
}

const mark = ({ startedAt }: MeetingState, at: number, text: string) =>
  ({ kind: 'appendLine', offsetMs: at - (startedAt ?? at), text }) as const
