/*
 * Works out which trust mode a graduation supports and carries out the user's decision on it. The
 * proposal is computed from the latest graduation and the agent's present mode, and is not stored
 * here. A decision computes it anew, sets the mode unless declined, records the evidence and then
 * notifies the pages.
 */
import type { TrustMode, TrustProposal } from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { DEFAULT_WS_ID, db } from '../../frame/storage/index.ts'
import { approvalsChanged } from '../../records/approvals/index.ts'
import { getAgentTrustStats, insertTrustEvidence, setTrustMode } from '../../records/trust/index.ts'
import { requireCurriculum } from './curricula.ts'
import { latestGraduation, settledModules } from './graduation.ts'
import { educationChanged } from './work.ts'

/** How far the user might trust an agent after its graduation. It is only proposed, and changes nothing by itself. */
export function proposeTrustChange(curriculumId: string): TrustProposal {
  const graduation = latestGraduation(curriculumId)
  if (!graduation) throw new ExplainedError('No graduation — nothing to propose from.')
  const { scope } = graduation
  const { agent_id: agentId } = requireCurriculum(curriculumId)
  const from = getAgentTrustStats(agentId).trustMode
  // One passed module is enough, and it matters only for a supervised agent; in any other mode the
  // proposal equals the present mode.
  const hasPassed = settledModules(graduation).some(({ phase }) => phase.kind === 'passed')
  return {
    agentId,
    from,
    to: from === 'supervised' && hasPassed ? 'semi' : from,
    scopeNote: `Scoped to the DEMONSTRATED competency only (${scope.demonstrated.slice(0, 120)}…). Explicitly NOT covering: ${scope.notDemonstrated.slice(0, 100)}…`,
    status: 'awaiting-ratification',
    note: 'Graduation PROPOSES; it never grants. Ratify, amend, or decline below.',
  }
}

export function resolveTrustProposal(
  curriculumId: string,
  decision: 'ratify' | 'amend' | 'decline',
  amendedTo?: TrustMode,
) {
  // Throws when there is no graduation, before anything is written.
  const { agentId, from: before, to, scopeNote } = proposeTrustChange(curriculumId)
  const isDeclined = decision === 'decline'
  // An amendment without a mode of its own falls back to the proposed one.
  const target = decision === 'amend' ? (amendedTo ?? to) : to
  const proposed = `${before}→${to}`
  // Mode and evidence share one transaction, so that neither is kept without the other. A declined
  // proposal leaves evidence too.
  db.transaction(() => {
    if (!isDeclined) setTrustMode(agentId, target)
    insertTrustEvidence({
      workspaceId: DEFAULT_WS_ID,
      actionCategory: 'graduation-trust-proposal',
      agentId,
      decision: isDeclined ? 'rejected' : 'approved',
      context: isDeclined
        ? { curriculumId, proposed, outcome: 'declined — trust unchanged' }
        : {
            curriculumId,
            proposed,
            applied: `${before}→${target}`,
            amended: decision === 'amend',
            scopeNote,
          },
    })
  })
  // Read again rather than taken from the target, so that the answer reports what is stored.
  const after = getAgentTrustStats(agentId).trustMode
  console.log(`[Edu:trust] ${decision.toUpperCase()} ${before} → ${after}${isDeclined ? ' (unchanged)' : ''}`)
  approvalsChanged()
  educationChanged()
  return { decision, before, after, changed: before !== after }
}
