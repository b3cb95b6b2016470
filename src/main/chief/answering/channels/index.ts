/*
 * Registers what answers the chief: channels. The handlers are thin: they pass arguments on to the
 * settings, the stored conversations, the proposals and the work under way, and shape what comes
 * back. Long work, that is an answer or an approved action, is tracked in underWay.ts, so stopping
 * a turn, calling everything off and deleting a conversation reach it there by turn id, token or
 * session.
 */
import { randomUUID } from 'node:crypto'
import { handle } from '../../../frame/messages/index.ts'
import { getChiefConfig, saveChiefConfig } from '../../../frame/settings/index.ts'
import { DEFAULT_WS_ID } from '../../../frame/storage/index.ts'
import {
  deleteChiefSession,
  getMostRecentChiefSession,
  listChiefMessages,
  listChiefMessagesBefore,
  listChiefSessions,
  renameChiefSession,
} from '../../../records/conversations/index.ts'
import { stopAnyTask } from '../../../screens/screenTasks/index.ts'
import { declineProposal, proposeTrustPolicy } from '../policies.ts'
import { getAwarenessFeed } from '../prompt/index.ts'
import { messageAsShown } from '../titles.ts'
import { callOffEverything } from './callOff.ts'
import { answerMessage } from './chat.ts'
import { saveConfig, takeRenameNotice } from './config.ts'
import { approveAction, declineAction } from './proposals.ts'
import { stopDeletedConversation, stopTurn, turnUnderWayIn } from './underWay.ts'

export function registerChiefHandlers(): void {
  handle('chief:getConfig', getChiefConfig)
  handle('chief:saveConfig', saveConfig)
  handle('chief:renameNotice', takeRenameNotice)
  handle('chief:getInAppControlEnabled', () => getChiefConfig().inAppControl)
  handle('chief:setInAppControlEnabled', enabled => {
    // Whatever arrives becomes true or false, so undefined or null turns the control off.
    saveChiefConfig({ inAppControl: Boolean(enabled) })
  })

  // Only makes an id. Nothing is stored for it here.
  handle('chief:newSession', () => randomUUID())
  handle('chief:getMostRecentSession', getMostRecentChiefSession)
  handle('chief:listSessions', listChiefSessions)
  handle('chief:renameSession', (id, title) => {
    renameChiefSession(id, title)
    return { ok: true }
  })
  handle('chief:deleteSession', id => {
    // Has to come before the deletion: it marks running work as unwanted, so that an approved
    // action that ends later writes no note and doesn't bring the conversation back.
    stopDeletedConversation(id)
    stopAnyTask(id)
    const { deletedMessages } = deleteChiefSession(id)
    console.log(`[Chief] session ${id} deleted — ${deletedMessages} message(s) removed`)
    return { ok: true, deletedMessages }
  })
  handle('chief:getHistory', sessionId => listChiefMessages(sessionId).map(messageAsShown))
  handle('chief:getHistoryBefore', (sessionId, before, limit) =>
    listChiefMessagesBefore(sessionId, before, limit).map(messageAsShown),
  )

  handle('chief:chat', (sessionId, message, turnId, isUnheard) =>
    answerMessage(sessionId, message, turnId, isUnheard),
  )
  // The token of an approved action works here too, since stopTurn compares both.
  handle('chief:stopTurn', turnId => ({ stopped: stopTurn(turnId) }))
  handle('chief:callOff', callOffEverything)
  handle('chief:getTurn', turnUnderWayIn)
  handle('chief:approveCapability', (token, sessionId) => approveAction(token, sessionId))
  handle('chief:declineCapability', (token, sessionId) => declineAction(token, sessionId))

  handle('chief:getAwareness', () => getAwarenessFeed(DEFAULT_WS_ID))
  handle('chief:proposePolicy', (category, platformId) =>
    getChiefConfig().agentId
      ? proposeTrustPolicy(DEFAULT_WS_ID, category, platformId)
      : { error: 'Chief not initialized.' },
  )
  // Before the onboarding has created the chief there is no agentId, and nothing happens.
  handle('chief:declineProposal', (category, reason) => {
    const { agentId } = getChiefConfig()
    if (agentId) declineProposal(DEFAULT_WS_ID, category, reason, agentId)
  })
}
