import { forUser } from '../../frame/errors/index.ts'
import { getMeetingConfig } from '../../frame/settings/index.ts'
import { canSpeak, ECHO_LEARNED_MS, followSound, isSpeaking, speakWhole } from '../voice/index.ts'
import type { MeetingEvent } from './state.ts'
import { withoutUnspoken } from './transcriptMarks.ts'

export interface MeetingQuestion {
  readonly meetingId: string
  readonly title: string
  /** What was said last, line by line. */
  readonly lines: readonly string[]
  readonly question: string
  /** Whether everybody hears the answer. Otherwise only the user reads it. */
  readonly isSpoken: boolean
  /** Aborted when the meeting ends: then nobody waits for the answer any more. */
  readonly signal: AbortSignal
  /** Its user was told that no vendor gets the text. */
  readonly staysLocal: boolean
}

export type Answer = (question: MeetingQuestion) => Promise<string>

let answer: Answer
let whenOver: () => void

interface Follower {
  /** The microphone has learned to leave the reply out, if it can do that. */
  readonly learned: () => void
  /** The reply has been heard to its end, was silenced, or can't be spoken. */
  readonly over: () => void
}

export function answerQuestions(next: Answer, { learned, over }: Follower): void {
  let learning: NodeJS.Timeout | undefined
  answer = next
  whenOver = over
  followSound({
    begins() {
      clearTimeout(learning)
      learning = setTimeout(learned, ECHO_LEARNED_MS)
    },
    ends() {
      clearTimeout(learning)
      over()
    },
  })
}

/** What comes of a question. */
export async function askChief({
  lines,
  ...question
}: Omit<MeetingQuestion, 'isSpoken'>): Promise<MeetingEvent> {
  const isSpoken = getMeetingConfig().replyMode === 'speak' && canSpeak()
  const mayBeTold = isSpoken ? lines.filter(line => withoutUnspoken(line)) : lines
  try {
    const text = await answer({ ...question, lines: mayBeTold, isSpoken })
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
