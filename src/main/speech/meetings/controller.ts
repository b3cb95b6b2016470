import type { MeetingRow, MeetingSnapshot, SpokenSegment, TranscriptLine } from '../../../contract/index.ts'
import { forUser } from '../../frame/errors/index.ts'
import { push } from '../../frame/messages/index.ts'
import { showNotification } from '../../frame/notifications/index.ts'
import { getMainWindow } from '../../frame/window/index.ts'
import { doWork, followWaits, waitOf } from '../../frame/work/index.ts'
import { ECHO_LEARNED_MS, ECHO_NOTICED_MS, hearMeeting, silenceKaelo, wasAudible } from '../voice/index.ts'
import { followWindow, hearCall } from './call/index.ts'
import { CUT_OFF, isSpeechLeft, recordMeeting, tellEnd, writeDownRest, writeMinutes } from './endings.ts'
import { formatOffset } from './files.ts'
import { askChief, speakReply } from './questions.ts'
import { openScribe, type Scribe } from './scribe.ts'
import {
  initialMeetingState,
  isLive,
  type MeetingEffect,
  type MeetingEvent,
  reduceMeeting,
  type TimerName,
  type Voice,
} from './state.ts'

/**
 * When a meeting reaches its longest time, somebody may be speaking. So long the page has to send what it has recorded
 * of that.
 */
const LAST_WORDS_MS = 3000
/** How many lines Kaelo reads before it answers a question. */
const TAIL_FOR_CHIEF = 20

/** The meeting of this moment, until its minutes are written. */
interface Meeting extends Pick<MeetingRow, 'id' | 'title' | 'startedAt' | 'mode' | 'appId'> {
  readonly scribe: Scribe
  /** Its user was told that no vendor gets the text. */
  readonly staysLocal: boolean
  /** Aborted as soon as nothing is recorded any more. */
  readonly over: AbortController
  /** Recording counts as work that the application's end would interrupt. This says that it is over. */
  readonly end: () => void
  isWindowClosed: boolean
  /** The microphone runs without echo cancellation, so it hears Kaelo's replies as well. */
  hearsEcho: boolean
  /** The last answer at whose beginning the microphone has heard something, which may be its echo. */
  heardReply: number | null
  /** Stops recording what the call's application plays; null while nobody does. */
  leaveCall: (() => void) | null
}

let state = initialMeetingState
let meeting: Meeting | null = null
const timers = new Map<TimerName, NodeJS.Timeout>()

export const meetingPhase = () => state.phase

export const transcriptLines = (): TranscriptLine[] => meeting?.scribe.lines ?? []

export const snapshot = (): MeetingSnapshot => ({
  ...state,
  title: meeting?.title ?? '',
  windowClosed: meeting?.isWindowClosed ?? false,
  mode: meeting?.mode ?? null,
  appId: meeting?.appId ?? null,
  hearsCall: Boolean(meeting?.leaveCall),
  hearsEcho: meeting?.hearsEcho ?? false,
  isSpeechLeft: isSpeechLeft(state.meetingId),
  waitsFor: waitOf(state.meetingId ?? '') ?? null,
})

followWaits(id => id === state.meetingId && tellState())

const tellState = () => push(getMainWindow(), 'meeting:stateChanged', snapshot())

/** Begins to record. In a call, the others are recorded only if everyone has agreed to that. */
export function beginMeeting(row: MeetingRow, withOthers: boolean, staysLocal: boolean): void {
  const { promise: ended, resolve: end } = Promise.withResolvers<void>()
  const isShown = () => meeting === begun
  const isCall = row.mode === 'virtual'
  const begun: Meeting = {
    ...row,
    staysLocal,
    end,
    over: new AbortController(),
    leaveCall: null,
    isWindowClosed: false,
    heardReply: null,
    // Only the microphone can hear the others, from the loudspeaker. Echo cancellation would remove them.
    hearsEcho: isCall && !withOthers,
    scribe: openScribe(row, {
      isShown,
      onHeard(heard) {
        // It may be a question to Kaelo, which only the meeting that is shown can answer.
        if (isShown()) dispatchMeeting(heard)
        return isShown()
      },
    }),
  }
  meeting = begun
  if (isCall && withOthers) begun.leaveCall = joinCall(begun)
  if (isCall) {
    followWindow(row, begun.over.signal, isThere => {
      begun.isWindowClosed = !isThere
      push(getMainWindow(), isThere ? 'meeting:windowRestored' : 'meeting:windowClosed')
    })
  }
  void doWork({ name: `The recording of “${row.title}”` }, () => ended)
  dispatchMeeting({ type: 'start', at: Date.now(), meetingId: row.id })
  if (isCall && !withOthers) dispatchMeeting({ type: 'appAudioLost', at: Date.now(), reason: null })
}

const joinCall = (current: Meeting) =>
  hearCall(current, {
    onSegment: current.scribe.speech.enqueueSegment,
    onLost(reason) {
      current.leaveCall = null
      current.hearsEcho = true
      dispatchMeeting({ type: 'appAudioLost', at: Date.now(), reason })
      push(getMainWindow(), 'meeting:captureRestart', { echoCancellation: false })
    },
    onNamesMissing: reason => current.scribe.tellOnce('names-missing', reason),
  })

/** Speech of the user's own microphone. */
export function hearSegment(
  { wavB64, startOffsetMs, endOffsetMs }: SpokenSegment,
  isForKaelo?: boolean,
): void {
  if (!meeting) return
  if (isForKaelo) dispatchMeeting({ type: 'questionHeard', at: Date.now() })
  const current = meeting
  const { speech, lastReply } = current.scribe
  const start = Date.parse(current.startedAt)
  const [from, to] = [start + startOffsetMs, start + endOffsetMs]
  // Who was speaking already doesn't begin to.
  if (wasAudible(from, to, 0)) current.heardReply = lastReply()
  const hasEcho = current.hearsEcho
    ? wasAudible(from, to)
    : current.heardReply === lastReply() && wasAudible(from, to, ECHO_LEARNED_MS)
  const echoOf = hasEcho ? lastReply() : undefined
  speech.enqueueSegment(
    { lane: 'you', isForKaelo, isOverReply: wasAudible(from, to), echoOf },
    startOffsetMs,
    Buffer.from(wavB64, 'base64'),
  )
  if (!isForKaelo) return
  speech.inTurn(() => {
    if (meeting === current) dispatchMeeting({ type: 'questionOver', at: Date.now() })
  })
}

/** Somebody begins to speak, or the microphone hears Kaelo itself. */
export function hearSpeech(): void {
  const at = Date.now()
  if (meeting && wasAudible(at, at + 1, ECHO_NOTICED_MS)) meeting.heardReply = meeting.scribe.lastReply()
  dispatchMeeting({ type: 'speechStart', at })
}

/** From now on, whoever speaks interrupts Kaelo's reply, unless the microphone still hears the reply itself. */
export function letCutIn(): void {
  if (!meeting?.hearsEcho) dispatchMeeting({ type: 'echoLearned', at: Date.now() })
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
  if (current && next.phase === 'processing') recordEnd(current.id, 'processing')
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
      tellState()
      break
    case 'announce':
      push(window, 'meeting:announce', { reason: effect.reason })
      if (effect.reason === 'meeting-cap-warning') showNotification(ENDS_SOON)
      break
    case 'appendLine': {
      const append = () => current.scribe.add(effect.offsetMs, effect.text, voice)
      if (effect.inTurn) current.scribe.speech.inTurn(append)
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
      const { id: meetingId, title, staysLocal, over } = current
      const lines = current.scribe.lines
        .slice(-TAIL_FOR_CHIEF)
        .map(({ offsetMs, line }) => `[${formatOffset(offsetMs)}] ${line}`)
      const { question } = effect
      push(window, 'meeting:invoked', { question })
      void askChief({ meetingId, title, staysLocal, lines, question, signal: over.signal }).then(event => {
        if (meeting !== current) return
        const isAwaited = state.phase === 'awaitingReply'
        dispatchMeeting(event)
        if (!isAwaited || event.type !== 'replyReady') return
        push(window, 'meeting:invokedReply', { question, text: event.text, spoken: event.isSpoken })
      })
      break
    }
    case 'speakReply':
      void speakReply(effect.text)
      break
    case 'cancelSpeech':
      silenceKaelo()
      break
    case 'draftMinutes':
      void finish(current, effect.isCutOff)
      break
    case 'finalize':
      meeting = null
      if (effect.status === 'aborted') abort(current)
  }
}

const ENDS_SOON = {
  title: 'The recording ends in 15 minutes',
  body: 'A meeting is recorded for three hours at most. To have the rest, stop the recording before, and begin another.',
}

const TIMERS = {
  warn: { type: 'warn' },
  cap: { type: 'stop', reason: 'cap' },
  question: { type: 'questionTimeout' },
  barge: { type: 'bargeInSustained' },
} as const

const fire = (timer: TimerName) => dispatchMeeting({ ...TIMERS[timer], at: Date.now() })

/** Writes the minutes once all that was said is written down. Another meeting can begin meanwhile. */
async function finish(current: Meeting, isCutOff: boolean): Promise<void> {
  const { id, scribe } = current
  const tell = () => meeting === current && tellState()
  void writeDownRest(current, scribe.speech, isCutOff ? LAST_WORDS_MS : 0).then(tell)
  tell()
  const end = await writeMinutes(id, current).catch(failure => {
    const error = forUser(failure, 'meeting: minutes')
    return { status: 'error', error } as const
  })
  scribe.save()
  if (meeting !== current) return
  const at = Date.now()
  dispatchMeeting(
    end?.status === 'error'
      ? { type: 'minutesFailed', at, error: end.error ?? '' }
      : { type: 'minutesReady', at },
  )
}

/**
 * The application ends. What isn't written down yet follows after its next start, when the chat also tells of the
 * meeting.
 */
function abort({ id, title, scribe }: Meeting): void {
  scribe.save()
  recordEnd(id, 'aborted')
  tellEnd({ meetingId: id, status: 'aborted', title, error: CUT_OFF.aborted })
}

const recordEnd = (id: string, status: MeetingRow['status']) =>
  recordMeeting(id, { status, endedAt: new Date().toISOString() })
