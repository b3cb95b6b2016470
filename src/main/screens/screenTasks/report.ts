import type { ChiefFact } from '../../../contract/index.ts'
import { broadcastToRenderer } from '../../frame/messages/index.ts'
import { eventMessage, insertWhenRoom, wasDeleted, workOfGoal } from '../../records/conversations/index.ts'

type Ended = Omit<Extract<ChiefFact, { type: 'taskEnded' }>, 'type'>

/**
 * Tells the conversation how its task has ended, or why it couldn't begin. If that fails, the task has ended all the
 * same.
 */
export function tellConversation(sessionId: string, ended: Ended): void {
  const { taskId, state } = ended.end
  try {
    if (wasDeleted(sessionId)) return
    const { content, event } = eventMessage({ type: 'taskEnded', ...ended })
    insertWhenRoom(sessionId, content, { event, workOf: workOfGoal(sessionId, ended.goal) })
    broadcastToRenderer('chief:cuResult', { sessionId, taskId, content, event })
    console.log(
      `[CU:result] injected into Chief session ${sessionId} (${content.length} chars, state=${state})`,
    )
  } catch (error) {
    console.error(`[CU:result] FAILED to inject into Chief context: ${(error as Error).message}`)
  }
}
