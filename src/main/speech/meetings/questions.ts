import { forUser } from '../../frame/errors/index.ts'
import { getMeetingConfig, getVoiceConfig } from '../../frame/settings/index.ts'
import { followSound, hasJustBegun, isSpeaking, silence, speakWhole } from '../voice/index.ts'
import type { MeetingEvent } from './state.ts'

export interface MeetingQuestion {
  readonly meetingId: string
  readonly title: string
  /** What was said last, line by line. */
  readonly lines: readonly string[]
  readonly question: string
  /** Aborted when the meeting ends: then nobody waits for the answer any more. */
  readonly signal: AbortSignal
}

export type Answer = (question: MeetingQuestion) => Promise<string>

/** A recorded segment begins so long before its first sound. */
const KEPT_BEFORE_MS = 576
/** The page notices so much later that somebody has begun to speak. */
const TOLD_AFTER_MS = 200

let answer: Answer
let whenOver: () => void
/** When a reply was last heard in the room, where the microphone hears it, too. */
let heard = { from: Number.POSITIVE_INFINITY, to: 0 }

export function answerQuestions(next: Answer, over: () => void): void {
  answer = next
  whenOver = over
  followSound({
    begins() {
      heard = { from: Date.now(), to: Number.POSITIVE_INFINITY }
    },
    ends() {
      heard.to = Math.min(heard.to, Date.now())
      whenOver()
    },
  })
}

/** Whether a recording is Kaelo's own reply, since it began while that was being played. */
export function isEcho(startedAt: number): boolean {
  const spokenAt = startedAt + KEPT_BEFORE_MS
  return spokenAt >= heard.from && spokenAt < heard.to
}

/** At its beginning, a reply isn't known to the echo cancellation yet, and would interrupt itself. */
export const mayCutIn = (): boolean => getVoiceConfig().bargeInEnabled && !hasJustBegun()

/** What comes of a question. */
export async function askChief(question: MeetingQuestion): Promise<MeetingEvent> {
  const isSpoken = getMeetingConfig().replyMode === 'speak' && getVoiceConfig().voiceEnabled
  try {
    const text = await answer(question)
    return { type: 'replyReady', at: Date.now(), text, isSpoken }
  } catch (error) {
    return { type: 'replyFailed', at: Date.now(), error: forUser(error, 'meeting: question') }
  }
}

/** Whoever has no voice connected reads the reply in the transcript, so a failure is only noted in the log. */
export async function speakReply(text: string): Promise<void> {
  try {
    await speakWhole(text)
  } catch (error) {
    console.warn('[Meeting] the reply could not be spoken:', error)
  }
  if (!isSpeaking()) whenOver()
}

/** Silences the reply, since somebody has spoken since then. What is recorded from there on isn't its echo. */
export function cutOff(since: number): void {
  heard.to = Math.min(heard.to, since - TOLD_AFTER_MS)
  silence()
}
