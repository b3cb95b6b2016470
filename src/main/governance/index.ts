export { BANNED_COMPUTER_USE_PATTERNS, isConstitutionallyBannedTarget } from './bannedTargets.ts'
export { registerGovernanceHandlers } from './channels.ts'
export { type ComputerUseDecision, checkComputerUseDispatch } from './computerUse.ts'
export {
  CONSTITUTION_GUARANTEES,
  CONSTITUTIONALLY_GATED_CATEGORIES,
  renderConstitutionMarkdownPublic,
} from './constitution.ts'
export { checkDispatch } from './dispatch.ts'
export {
  acknowledgeFinding,
  getFinding,
  insertFinding,
  listAnomalyFindings,
  listFindings,
  resolveFinding,
} from './findings.ts'
export { registerFindingHandlers } from './findingsChannels.ts'
export {
  amendPolicy,
  createPolicy,
  getPolicy,
  listPolicies,
  listPolicyAudit,
  ratifyPolicy,
  revokePolicy,
} from './policies.ts'
export { renderPolicyMarkdown } from './policyMarkdown.ts'
export { type PolicyValidation, validatePolicyProposal } from './validation.ts'
