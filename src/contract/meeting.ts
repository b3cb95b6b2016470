import type { OkResult } from './results.ts'
import type { MediaText, ShortText } from './texts.ts'

export interface MeetingConfig {
  readonly replyMode: 'speak' | 'text'
}

export type MeetingMode = 'virtual' | 'in-person'
export type MeetingApp = 'meet' | 'teams' | 'zoom'

export interface MeetingRow {
  readonly id: string
  readonly title: string
  readonly startedAt: string
  readonly endedAt: string | null
  readonly status: 'recording' | 'processing' | 'done' | 'error' | 'aborted'
  readonly transcriptPath: string
  readonly minutesPath: string | null
  readonly mode: MeetingMode | null
  readonly appId: MeetingApp | null
}

export interface MeetingOptions {
  readonly title?: ShortText
  /** The card of a calendar meeting with which the user has begun this. */
  readonly joinId?: string
  /** Set if the user was told that a vendor gets the text. Otherwise it stays on this computer until they choose one. */
  readonly mayLeave?: boolean
  readonly mode?: MeetingMode
  readonly appId?: MeetingApp
  /** Set if everyone has agreed that the sound of the call's application is recorded, too. */
  readonly withOthers?: boolean
}

export type MeetingStartFailure =
  'LOCAL_STT_NOT_INSTALLED' | 'MEETING_ALREADY_LIVE' | 'MEETING_FILES_FAILED' | 'MEETING_ROW_FAILED'

export type MeetingPhase =
  'idle' | 'recording' | 'awaitingQuestion' | 'awaitingReply' | 'speakingReply' | 'processing'

/** The state of the present meeting. */
export interface MeetingSnapshot {
  readonly phase: MeetingPhase
  readonly meetingId: string | null
  readonly title: string
  /** In milliseconds since 1970. */
  readonly startedAt: number | null
  readonly warned: boolean
  readonly windowClosed: boolean
  readonly mode: MeetingMode | null
  readonly appId: MeetingApp | null
  /** Whether the sound of the call's application is recorded, too. */
  readonly hearsCall: boolean
  /** Whether the microphone also hears Kaelo's replies from the loudspeakers, so that nobody can interrupt them. */
  readonly hearsEcho: boolean
  /** Whether the meeting has ended and some of its words are still being written down. */
  readonly isSpeechLeft: boolean
  /** Why the minutes aren't written yet, as a sentence. */
  readonly waitsFor: string | null
}

/** A task from the minutes, which somebody has to do. */
export interface ActionItem {
  readonly what: string
  /** The person, in the words of the meeting. */
  readonly who: string | null
  /** The date, in the words of the meeting. */
  readonly when: string | null
  readonly suggestedAgentId: string | null
  readonly suggestedAgentName: string | null
}

export interface ApprovedActionItem {
  readonly what: string
  readonly when?: string
  readonly agentId?: string
}

export type MeetingDone =
  | {
      readonly meetingId: string
      readonly status: 'done'
      readonly title: string
      readonly transcriptPath: string | null
      readonly minutesPath: string | null
      readonly summaryLine: string
      readonly actionItems: readonly ActionItem[]
    }
  | {
      readonly meetingId: string
      readonly status: 'error' | 'aborted'
      readonly title: string
      /** Why there are no minutes, as a sentence for the user. */
      readonly error?: string
    }

/** A line of the meeting's text. */
export interface TranscriptLine {
  /** Milliseconds since the meeting's start. */
  readonly offsetMs: number
  readonly line: string
}

/** News about the meeting for the user. After a colon follows a sentence for them. */
export type MeetingAnnouncement =
  | 'meeting-cap-warning'
  /** Speech can't be turned into text. This is told once, until it works again. */
  | `transcription-failed: ${string}`
  /** The text can't be stored. It is kept in memory until it can. */
  | `transcript-unsaved: ${string}`
  /** The text can be stored again. */
  | 'transcript-saved'
  | `minutes-failed: ${string}`
  /** Kaelo was called, but no question followed that could be understood. */
  | 'invoke-timeout'
  | `invoke-failed: ${string}`
  /** The sound of the call can't be recorded any more. From now on, only the user is. */
  | `meeting-audio-lost: ${string}`
  /** Why it can't be found out who is speaking in the call. */
  | `names-missing: ${string}`

/** A call that is open on this computer. */
export interface OpenCall {
  /** The call's application. Everything that it plays would be recorded. */
  readonly application: string
  readonly isBrowser: boolean
  /** Whether the call's page shows who is speaking. */
  readonly hasNames: boolean
}

export interface SpeechModelStatus {
  /** Whether the program is there that turns speech into text. */
  readonly binary: boolean
  readonly model: boolean
  /** Whether a meeting can begin. */
  readonly ready: boolean
  /** The size of the model on the disk. */
  readonly sizeBytes: number
  /** The progress of a download; null if there is none. */
  readonly download: { readonly receivedBytes: number; readonly totalBytes: number | null } | null
}

/** A meeting read from a connected calendar. */
export interface CalendarMeeting {
  readonly eventId: string
  readonly title: string
  readonly startsAt: string
  readonly endsAt: string
  readonly meetingUrl: string | null
  readonly mode: MeetingMode
  readonly appId: MeetingApp | null
  readonly provider: 'google' | 'microsoft'
  /** The names of those who take part, or their addresses, without the user. */
  readonly people?: readonly string[]
  readonly place?: string
}

/** A calendar meeting that begins soon, if the user wants to be reminded of it. */
export interface JoinCard {
  readonly joinId: string
  readonly title: string
  readonly startsAt: string
  /** Set if the calendar has another time than the one at which the user wanted to be reminded. That is told then. */
  readonly isByCalendar?: true
  readonly mode: MeetingMode
  readonly appId: MeetingApp | null
  /** Whether the call has an address that can safely be opened. */
  readonly canOpen: boolean
}

export type ModelProgress =
  | { readonly done?: undefined; readonly receivedBytes: number; readonly totalBytes: number | null }
  | { readonly done: true; readonly ok: boolean; readonly error: string | null }

export interface MeetingRequests {
  'meeting:start': (opts: MeetingOptions) => OkResult<
    unknown,
    {
      error: MeetingStartFailure
      /** A sentence for the user, if there is one for this failure. */
      reason?: string
    }
  >
  'meeting:stop': () => { ok: true }
  'meeting:state': () => MeetingSnapshot
  'meeting:getConfig': () => MeetingConfig
  'meeting:setConfig': (patch: Partial<MeetingConfig>) => MeetingConfig
  'meeting:list': () => MeetingRow[]
  /** What is missing in the meeting's text, as a sentence; null if it is complete. */
  'meeting:gaps': (id: string) => string | null
  'meeting:delete': (id: string) => OkResult
  'meeting:reveal': (id: string) => OkResult
  'meeting:openMinutes': (id: string) => OkResult
  /**
   * Writes the minutes of a meeting that has ended without any. Answers when they are done. `mayLeave` as for the
   * recording.
   */
  'meeting:writeMinutes': (id: string, mayLeave?: boolean) => OkResult
  'meeting:approveActionItems': (
    meetingId: string,
    items: readonly ApprovedActionItem[],
  ) => OkResult<{ created: { taskId: string; text: string; agentName: string | null }[] }>
  /** All lines of the present meeting until now. */
  'meeting:lines': () => TranscriptLine[]
  'meeting:modelStatus': () => SpeechModelStatus
  'meeting:modelDownload': () => OkResult
  'meeting:modelDelete': () => { ok: true }
  /** Looks for the window of a call. Its title can contain that of the meeting. */
  'meeting:findCall': (appId: MeetingApp, title: ShortText) => OpenCall | null
  'meeting:probeScreenPermission': () => 'granted' | 'denied' | 'no-helper'
  'meeting:openScreenSettings': () => OkResult
  /** The provider that would write the minutes now; null if there is none. */
  'meeting:minutesWriter': () => { name: string; isLocal: boolean } | null
}

export interface SpokenSegment {
  readonly wavB64: MediaText
  readonly startOffsetMs: number
  readonly endOffsetMs: number
}

export interface MeetingReports {
  'meeting:segment': (segment: SpokenSegment) => void
  /** A piece of speech that somebody has begun after Kaelo was called. */
  'meeting:question': (segment: SpokenSegment) => void
  /** There is no microphone any more, or one again. Only told during a meeting. */
  'meeting:microphone': (isThere: boolean) => void
  /** The microphone is closed, and everything that it has heard was sent. */
  'meeting:captureStopped': () => void
  'meeting:called': () => void
  'meeting:speechStart': () => void
  'meeting:speechEnd': () => void
  /** Silences the reply that Kaelo speaks into the room. */
  'meeting:hush': () => void
  'meeting:replyPlaybackFailed': () => void
  /** The chat shows this conversation, and is ready for the cards of meetings that begin. */
  'meeting:chatReady': (sessionId: string) => void
  /** Opens a meeting's call, in the user's browser or its own application. */
  'meeting:openCall': (joinId: string) => void
  /** The user doesn't want to be reminded of this meeting any more. */
  'meeting:dismissJoin': (joinId: string) => void
  /** The user has chosen what agents do of this meeting. */
  'meeting:settled': (meetingId: string) => void
}

export interface MeetingPushes {
  'meeting:stateChanged': (state: MeetingSnapshot) => void
  'meeting:captureStart': () => void
  'meeting:captureStop': () => void
  'meeting:captureRestart': (capture: { echoCancellation: false }) => void
  'meeting:windowClosed': () => void
  'meeting:windowRestored': () => void
  /** The computer was asleep, and the meeting is still being recorded. */
  'meeting:woken': () => void
  'meeting:transcriptLine': (line: TranscriptLine) => void
  'meeting:invoked': (call: { question: string }) => void
  'meeting:invokedReply': (reply: { question: string; text: string; spoken: boolean }) => void
  'meeting:announce': (announcement: { reason: MeetingAnnouncement }) => void
  'meeting:done': (end: MeetingDone) => void
  'meeting:brief': (brief: { text: string; meetings: CalendarMeeting[] }) => void
  /** A card is new or has changed. */
  'meeting:joinCard': (card: JoinCard) => void
  'meeting:joinGone': (joinId: string) => void
  'meeting:modelProgress': (progress: ModelProgress) => void
}
