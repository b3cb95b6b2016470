import type { CalledOff, ChiefMessage } from '../../../../contract/index.ts'
import {
  eventMessage,
  insertChiefMessage,
  listChiefMessages,
  listChiefSessions,
} from '../../../records/conversations/index.ts'
import { stopAnyTask } from '../../../screens/screenTasks/index.ts'
import { isSpeaking, silenceKaelo } from '../../../speech/voice/index.ts'
import { stopAllConversations } from './underWay.ts'

/**
 * Ends all that "Stop!" can mean, whichever conversation has begun it. An answer and a task say in their own one that they
 * have ended; what was under way elsewhere is named in this one.
 */
export function callOffEverything(sessionId: string, wasHeard = false): CalledOff {
  const answering = stopAllConversations()
  const task = stopAnyTask()
  const isHeard = wasHeard || isSpeaking()
  silenceKaelo()
  const other = task && task.sessionId !== sessionId ? task : null
  const elsewhere = [
    ...answering.filter(id => id !== sessionId).map(id => `the answer in “${titleOf(id)}”`),
    ...(other ? [`“${other.goal}” in ${other.targetApp}`] : []),
  ]
  const isOnlyHeard = isHeard && answering.length === 0 && !task
  const what = isOnlyHeard ? ['reading aloud'] : elsewhere
  return {
    hasEnded: isHeard || answering.length > 0 || task !== null,
    told: what.length > 0 ? note(sessionId, what, other?.workOf) : undefined,
  }
}

function titleOf(sessionId: string): string {
  const session = listChiefSessions().find(({ id }) => id === sessionId)
  return session?.title ?? session?.defaultTitle ?? 'another conversation'
}

/** Adds a message about what has ended. If it can't be stored, that has ended all the same. */
function note(sessionId: string, what: readonly string[], workOf?: string): ChiefMessage | undefined {
  try {
    const { content, event } = eventMessage({ type: 'calledOff', what })
    insertChiefMessage(sessionId, 'assistant', content, { event, workOf })
    return listChiefMessages(sessionId, 1)[0]
  } catch (error) {
    console.warn('[Chief] a conversation can’t keep what was called off:', error)
    return undefined
  }
}
