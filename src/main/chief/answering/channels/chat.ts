import { randomUUID } from 'node:crypto'
import type { ChiefActionRecord, ChiefAnswer, ChiefEvent, ChiefMessage } from '../../../../contract/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { broadcastToRenderer } from '../../../frame/messages/index.ts'
import { getChiefConfig } from '../../../frame/settings/index.ts'
import { db, writeWaiting } from '../../../frame/storage/index.ts'
import {
  completeLatest,
  countChiefMessages,
  eventIn,
  eventMessage,
  insertChiefMessage,
  insertWhenRoom,
  listChiefMessages,
  noteDeeds,
} from '../../../records/conversations/index.ts'
import { isChiefPaused, PAUSED } from '../pause.ts'
import { type ChiefTurnResult, chiefChatFull, howManyMessagesToRead, recordToStore } from '../turn/index.ts'
import { turnUnderWayIn, workFor } from './underWay.ts'

/** One turn of a conversation. The message is stored before the turn, so that no failure loses it. */
export async function answerMessage(
  sessionId: string,
  message: string,
  turnId: string = randomUUID(),
  isUnheard = false,
): Promise<ChiefAnswer> {
  if (!message.trim()) throw new ExplainedError('Write a message first.')
  const { agentId } = getChiefConfig()
  if (!agentId) return { error: 'Chief not initialized — complete onboarding first.' }
  if (isChiefPaused()) return { response: PAUSED }

  // An answer may have waited for room. Kaelo has to know what it has done.
  writeWaiting()
  const history = listChiefMessages(sessionId, howManyMessagesToRead(countChiefMessages(sessionId)))
  const sentBefore = isSentAgain(sessionId, message, history.at(-1)) && history.pop()
  const messageId = sentBefore ? sentBefore.id : insertChiefMessage(sessionId, 'user', message)
  broadcastToRenderer('chief:userTurn', { sessionId, turnId, text: message })

  return workFor(sessionId, { turnId }, async turn => {
    const note = (actions: readonly ChiefActionRecord[]) => {
      try {
        noteDeeds(messageId, actions.filter(({ deed }) => deed).map(recordToStore))
      } catch (error) {
        console.warn('[Chief] what was done isn’t noted before its answer:', error)
      }
    }
    const occasion = { ...turn, isUnheard, noteDeeds: note }
    const result = await chiefChatFull(agentId, sessionId, message, history, turnId, occasion)
    try {
      if (turn.isWanted) store(sessionId, result, messageId)
    } catch (error) {
      // What it tells of was done all the same.
      console.warn('[Chief] an answer is missing in its conversation:', error)
    }
    return answerOf(result)
  })
}

/**
 * Whether this message is the last one of the conversation, and never got an answer. It is then sent again, such as
 * after the application was killed.
 */
const isSentAgain = (sessionId: string, message: string, last: ChiefMessage | undefined): boolean =>
  last?.role === 'user' && last.content === message && turnUnderWayIn(sessionId) === null

function store(sessionId: string, result: ChiefTurnResult, answerTo: string): void {
  const { undone, workOf } = result
  const add = (content: string, event?: ChiefEvent, actions?: readonly ChiefActionRecord[]) =>
    insertWhenRoom(sessionId, content, { actions, event, undone, workOf, answerTo })
  switch (result.type) {
    case 'text':
    case 'proposal':
      add(result.content, result.event, result.actions.map(recordToStore))
      break
    case 'cu_task': {
      const { cuTask: proposal, actions } = result
      const { content, event } = eventMessage({ type: 'task', goal: proposal.goal, proposal }, result.content)
      add(content, event, actions.map(recordToStore))
      break
    }
    case 'skill_acquisition':
      // The search has stored its own message. The actions are added to that, since they can tell whether strangers
      // have led to it.
      db.transaction(() => {
        completeLatest(sessionId, result.content, result.actions.map(recordToStore), result.workOf)
        noteDeeds(answerTo, [])
      })
  }
}

function answerOf(result: ChiefTurnResult): ChiefAnswer {
  const { content, actions, event, undone } = result
  switch (result.type) {
    case 'text':
      return { response: content, actions, event, undone }
    case 'proposal':
      return { response: content, actions, event, capabilityProposal: result.proposal }
    case 'skill_acquisition': {
      const { announcement, ...skillAcquisition } = result.acquisition
      return { skillAcquisition, announcement, actions, event: eventIn(announcement) }
    }
    case 'cu_task': {
      const { cuTask } = result
      const { consent = 'undeclared', effect = 'undeclared', computedGateDecision } = cuTask
      console.log(`[Chief:gate] proposal consent=${consent} effect=${effect} → ${computedGateDecision}`)
      return { cuTask, ...(content && { response: content }), actions }
    }
  }
}
