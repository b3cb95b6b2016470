/*
 * Weighs the user's past decisions on an action category and creates a policy proposal when there
 * are enough approvals and no rejection; it also keeps the refusal of such a proposal. The
 * evidence comes from the trust records and the proposal goes to governance, while a refusal goes
 * back to the trust records and into the agent's Learn.md. A proposal that createPolicy throws on
 * comes back as an answer with its reason and counts, not as an exception.
 */
import type { PolicyProposalAnswer } from '../../../contract/index.ts'
import { forUser } from '../../frame/errors/index.ts'
import { oneLine } from '../../frame/storage/index.ts'
import { appendToAgentFile } from '../../records/agents/index.ts'
import { createPolicy } from '../../records/governance/index.ts'
import {
  getTrustPattern,
  listTrustPatterns,
  PROMOTABLE_APPROVALS,
  recordDeclinedPromotion,
} from '../../records/trust/index.ts'

/**
 * Proposes that what the user has always approved is approved without asking. Only the user can ratify it. Without a
 * platform the policy would hold on every one, so a refusal on any of them counts.
 */
export function proposeTrustPolicy(
  workspaceId: string,
  category: string,
  platformId?: string | null,
): PolicyProposalAnswer {
  const patterns = listTrustPatterns(workspaceId).filter(
    pattern => pattern.actionCategory === category && (!platformId || pattern.platformId === platformId),
  )
  const [latest] = patterns
  // With 6 approvals and no rejection on one platform, and 4 with 1 on another, naming the first
  // gives 6 and 0. Naming none gives 10 and 1, which is refused below.
  const approved = patterns.reduce((sum, { approvedCount }) => sum + approvedCount, 0)
  const rejected = patterns.reduce((sum, { rejectedCount }) => sum + rejectedCount, 0)
  if (!latest) {
    const reason = `No trust evidence found for action category "${category}".`
    return { proposed: false, reason, approved, rejected }
  }
  if (approved < PROMOTABLE_APPROVALS || rejected > 0) {
    const reason = `Only ${approved} approvals and ${rejected} rejections — need ${PROMOTABLE_APPROVALS}+ approvals with 0 rejections.`
    return { proposed: false, reason, approved, rejected }
  }
  try {
    // An empty or null platformId adds no key to the scope, just as it filtered nothing above, so
    // the scope matches the evidence that was counted.
    const { id, title } = createPolicy({
      workspaceId,
      title: `Auto-approve "${latest.called ?? category}" actions`,
      scope: { ...(platformId && { platformId }), actionCategories: [category] },
      content: { agentAccess: {}, approvalLevels: { [category]: 'auto' }, provisioningPermissions: {} },
      pros: [`Approved ${approved} times with 0 rejections`, `Last approved: ${latest.lastDecisionAt}`],
      cons: ['Removes human review gate for this action category'],
      safestPath: 'Ratify to enable auto-approval; revoke immediately if unexpected behavior occurs.',
      proposedBy: 'chief',
    })
    return { proposed: true, policyId: id, title }
  } catch (error) {
    const reason = `Constitutional validation failed: ${forUser(error, 'chief:proposePolicy')}`
    return { proposed: false, reason, approved, rejected }
  }
}

/** Keeps the user's refusal, and lets the chief learn from it. */
export function declineProposal(
  workspaceId: string,
  category: string,
  reason: string,
  chiefAgentId: string,
): void {
  // Stands outside the try: if this throws, the caller hears of it and Learn.md stays untouched,
  // while a failed note is only logged.
  recordDeclinedPromotion(workspaceId, category, reason)
  const entry = [
    '---',
    `Date: ${new Date().toISOString()}`,
    `Proposal declined for: "${getTrustPattern(workspaceId, category)?.called ?? category}"`,
    `Reason: ${oneLine(reason)}`,
  ]
  try {
    appendToAgentFile(chiefAgentId, 'Learn.md', entry.join('\n'))
  } catch (error) {
    console.warn('[Chief] a declined proposal is missing in Learn.md:', error)
  }
}
