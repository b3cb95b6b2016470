export { registerTrustHandlers } from './channels.ts'
export {
  getTrustPattern,
  insertTrustEvidence,
  listTrustEvidenceForAgent,
  listTrustPatterns,
  recordDeclinedPromotion,
} from './evidence.ts'
export { insertAnomalyFlag, listAnomalyFlags, resolveAnomalyFlag } from './flags.ts'
export { type AgentOutcome, listAgentOutcomes, recordTaskOutcome, type TaskContext } from './outcomes.ts'
export { getAgentTrustStats, setTrustMode } from './stats.ts'
export { evaluateTrustSuggestion, getRecentApprovalRate } from './suggestion.ts'
