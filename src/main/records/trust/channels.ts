/*
 * Connects the trust channels to the functions that keep outcomes, modes, flags and evidence. No
 * channel is registered by importing it, only by calling `registerTrustHandlers`, and it keeps no
 * state of its own.
 */
import { handle, handleOk, handleOr } from '../../frame/messages/index.ts'
import {
  getTrustPattern,
  listTrustEvidenceForAgent,
  listTrustPatterns,
  recordDeclinedPromotion,
} from './evidence.ts'
import { insertAnomalyFlag, listAnomalyFlags } from './flags.ts'
import { recordTaskOutcome } from './outcomes.ts'
import { getAgentTrustStats, setTrustMode } from './stats.ts'

export function registerTrustHandlers(): void {
  handleOr('agents:getTrustStats', () => null, getAgentTrustStats)
  handleOk('agents:setTrustMode', ({ agentId, mode }) => setTrustMode(agentId, mode))
  // No task context is passed on, so an outcome sent this way is logged without a task id, text or
  // note.
  handleOk('agents:recordOutcome', ({ agentId, outcome, rejectionCategory }) =>
    recordTaskOutcome(agentId, outcome, rejectionCategory),
  )

  handle('anomalyFlag:list', listAnomalyFlags)
  handle('anomalyFlag:insert', (sourceAgentId, targetAgentId, flaggedEntry, reason) =>
    insertAnomalyFlag({ sourceAgentId, targetAgentId, flaggedEntry, reason }),
  )

  handle('governance:trust:patterns', listTrustPatterns)
  handle('governance:trust:evidenceForAgent', listTrustEvidenceForAgent)
  handle('governance:trust:pattern', getTrustPattern)
  handle('governance:trust:declinePromotion', recordDeclinedPromotion)
}
