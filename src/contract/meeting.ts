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
  /** The calendar meeting from whose card the start came. */
  readonly joinId?: string
  readonly mode?: MeetingMode
  readonly appId?: MeetingApp
  /** Everyone has agreed that what the call's application plays is recorded, too. */
  readonly withOthers?: boolean
}

export type MeetingStartFailure =
  'LOCAL_STT_NOT_INSTALLED' | 'MEETING_ALREADY_LIVE' | 'MEETING_FILES_FAILED' | 'MEETING_ROW_FAILED'

export type MeetingPhase =
  'idle' | 'recording' | 'awaitingQuestion' | 'awaitingReply' | 'speakingReply' | 'processing'

/** The meeting of this moment. */
export interface MeetingSnapshot {
  readonly phase: MeetingPhase
  readonly meetingId: string | null
  readonly title: string
  /** Milliseconds since the epoch. */
  readonly startedAt: number | null
  readonly warned: boolean
  readonly windowClosed: boolean
  readonly mode: MeetingMode | null
  readonly appId: MeetingApp | null
  /** What the call's application plays is recorded, too. */
  readonly hearsCall: boolean
  /** It is over, and something that was said is still being written down. */
  readonly isSpeechLeft: boolean
  /** Why its minutes aren't written yet, as a sentence. */
  readonly waitsFor: string | null
}

/** Something to be done, as the minutes suggest it. */
export interface ActionItem {
  readonly what: string
  /** As spoken. */
  readonly who: string | null
  /** As spoken. */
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

/** What was said from this moment of the meeting on. */
export interface TranscriptLine {
  /** Milliseconds since its start. */
  readonly offsetMs: number
  readonly line: string
}

/** What the user is told in the middle of a meeting. After a colon stands a sentence for them. */
export type MeetingAnnouncement =
  | 'meeting-cap-warning'
  /** Once, until something is understood again. */
  | `transcription-failed: ${string}`
  /** What is understood is kept in memory until it can be written. */
  | `transcript-unsaved: ${string}`
  /** It could be written again. */
  | 'transcript-saved'
  | `minutes-failed: ${string}`
  /** Kaelo was called, and nobody asked anything that could be understood. */
  | 'invoke-timeout'
  | `invoke-failed: ${string}`
  /** From here on, only the user's own side is recorded. */
  | `meeting-audio-lost: ${string}`
  /** Why nobody can tell who in the call speaks. */
  | `names-missing: ${string}`

/** A call that is open on this computer. */
export interface OpenCall {
  /** All that it plays would be recorded. */
  readonly application: string
  readonly isBrowser: boolean
  /** Whether its page can tell who speaks. */
  readonly hasNames: boolean
}

export interface SpeechModelStatus {
  /** The program that writes down what is said. */
  readonly binary: boolean
  readonly model: boolean
  /** Whether a meeting can begin. */
  readonly ready: boolean
  /** What the model takes on the disk, or will take. */
  readonly sizeBytes: number
  /** How far a download under way has come. */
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
}

/** An armed calendar meeting that is about to start. */
export interface JoinCard {
  readonly joinId: string
  readonly title: string
  readonly startsAt: string
  readonly mode: MeetingMode
  readonly appId: MeetingApp | null
  /** Its call has an address that is known to lead to one. */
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
      /** A sentence for the user, where the failure has one of its own. */
      reason?: string
    }
  >
  'meeting:stop': () => { ok: true }
  'meeting:state': () => MeetingSnapshot
  'meeting:getConfig': () => MeetingConfig
  'meeting:setConfig': (patch: Partial<MeetingConfig>) => MeetingConfig
  'meeting:list': () => MeetingRow[]
  /** What its transcript lacks, as a sentence; null where it is whole. */
  'meeting:gaps': (id: string) => string | null
  'meeting:delete': (id: string) => OkResult
  'meeting:reveal': (id: string) => OkResult
  'meeting:openMinutes': (id: string) => OkResult
  /** For an ended meeting without minutes. Answers once they are there. */
  'meeting:writeMinutes': (id: string) => OkResult
  'meeting:approveActionItems': (
    meetingId: string,
    items: readonly ApprovedActionItem[],
  ) => OkResult<{ created: { taskId: string; text: string; agentName: string | null }[] }>
  /** All lines of the meeting of this moment so far. */
  'meeting:lines': () => TranscriptLine[]
  /** The ended meetings that no chat has shown yet, the oldest first. */
  'meeting:unshown': () => MeetingDone[]
  'meeting:modelStatus': () => SpeechModelStatus
  'meeting:modelDownload': () => OkResult
  'meeting:modelDelete': () => { ok: true }
  /** Looks for the window of a call, which can be titled like the meeting. */
  'meeting:findCall': (appId: MeetingApp, title: ShortText) => OpenCall | null
  'meeting:probeScreenPermission': () => 'granted' | 'denied' | 'no-helper'
  'meeting:openScreenSettings': () => OkResult
  /** Who would write the minutes now; null without a provider. */
  'meeting:minutesWriter': () => { name: string; isLocal: boolean } | null
}

interface SpokenSegment {
  readonly wavB64: MediaText
  readonly startOffsetMs: number
  readonly endOffsetMs: number
}

export interface MeetingReports {
  'meeting:segment': (segment: SpokenSegment) => void
  /** The segment that somebody has begun after Kaelo was called. */
  'meeting:question': (segment: SpokenSegment) => void
  /** Whether there is one, when that has changed in the middle of a meeting. */
  'meeting:microphone': (isThere: boolean) => void
  /** The microphone is closed, and all that it has heard is sent. */
  'meeting:captureStopped': () => void
  'meeting:called': () => void
  'meeting:speechStart': () => void
  'meeting:speechEnd': () => void
  'meeting:replyPlaybackFailed': () => void
  /** The chat can show the day's meetings, and the cards of those that begin. */
  'meeting:chatReady': () => void
  /** Opens the call of a card where the user opens addresses. */
  'meeting:openCall': (joinId: string) => void
  /** The user doesn't want to be reminded of this one any more. */
  'meeting:dismissJoin': (joinId: string) => void
  /** The chat shows how this meeting ended. */
  'meeting:shown': (meetingId: string) => void
}

export interface MeetingPushes {
  'meeting:stateChanged': (state: MeetingSnapshot) => void
  'meeting:captureStart': () => void
  'meeting:captureStop': () => void
  'meeting:captureRestart': (capture: { echoCancellation: false }) => void
  'meeting:windowClosed': () => void
  'meeting:windowRestored': () => void
  'meeting:transcriptLine': (line: TranscriptLine) => void
  'meeting:invoked': (call: { question: string }) => void
  'meeting:invokedReply': (reply: { question: string; text: string; spoken: boolean }) => void
  'meeting:announce': (announcement: { reason: MeetingAnnouncement }) => void
  'meeting:done': (end: MeetingDone) => void
  'meeting:brief': (brief: { text: string; meetings: CalendarMeeting[] }) => void
  /** Also when something of it has changed. */
  'meeting:joinCard': (card: JoinCard) => void
  'meeting:joinGone': (joinId: string) => void
  'meeting:modelProgress': (progress: ModelProgress) => void
}
