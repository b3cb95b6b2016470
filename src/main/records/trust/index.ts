export { registerTrustHandlers } from './channels.ts'
export {
  getTrustPattern,
  insertTrustEvidence,
  listTrustEvidenceForAgent,
  listTrustPatterns,
  PROMOTABLE_APPROVALS,
  recordDeclinedPromotion,
} from './evidence.ts'
export { insertAnomalyFlag, listAnomalyFlags, resolveAnomalyFlag } from './flags.ts'
export { type AgentOutcome, forgetTaskTexts, listAgentOutcomes, recordTaskOutcome } from './outcomes.ts'
export { getAgentTrustStats, setTrustMode } from './stats.ts'
