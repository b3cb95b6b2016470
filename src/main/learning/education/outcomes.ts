import { DEFAULT_WS_ID, db } from '../../frame/storage/index.ts'
import type { Subject } from '../../records/approvals/index.ts'
import { getCurriculum } from './curricula.ts'
import { phaseOf } from './runPhase.ts'
import { getCheck } from './spotChecks.ts'

/** The subject and the agent of a curriculum, of a module's run, or of a check. The user is asked about these by id. */
export const curriculumBehind = (entityId: string): Subject | null =>
  db.get<Subject>(
    `SELECT domain || coalesce(': ' || title, '') AS name, agent_id AS agentId
     FROM curricula
     LEFT JOIN curriculum_module_runs AS runs ON runs.curriculum_id = curricula.id
       AND runs.id IN (?1, (SELECT module_run_id FROM curriculum_spot_checks WHERE id = ?1))
     LEFT JOIN curriculum_modules AS modules ON modules.id = runs.module_id
     WHERE curricula.id = ?1 OR runs.id IS NOT NULL`,
    [entityId],
  )

/** How the user has decided on a proposed curriculum. */
export function ratificationOf(curriculumId: string): string | null {
  const { status, chosen_path: path, rejection_reason: reason } = getCurriculum(curriculumId) ?? {}
  if (status === 'rejected') return reason ? `Rejected: ${reason}` : 'Rejected'
  return path ? `Ratified: ${path}` : null
}

const SUCCESSORS = {
  'retrain-all': 'You had the whole curriculum retrained',
  'retrain-module': 'You had the module retrained',
  'later-run': 'Settled with a later run of the module',
} as const

/** What became of a module that its agent had failed for good. */
export function choiceOf(moduleRunId: string): string | null {
  const run = db.get<{ status: string }>('SELECT status FROM curriculum_module_runs WHERE id = ?', [
    moduleRunId,
  ])
  const phase = run && phaseOf(run.status)
  if (phase?.kind === 'superseded') return SUCCESSORS[phase.by]
  if (phase?.kind === 'narrowed') return 'Graduated with a narrowed scope'
  return phase?.kind === 'exhausted' ? 'The module was studied again' : null
}

export function checkOutcomeOf(checkId: string): string | null {
  const check = getCheck(checkId)
  if (check?.submitted_at) return 'You gave your points'
  if (!check?.skipped_at) return null
  return check.skip_reason ? `Skipped: ${check.skip_reason}` : 'Skipped'
}

/** How far the user trusts an agent after a graduation. */
export function trustDecisionOf(curriculumId: string): string | null {
  const decided = db.get<{ decision: string; applied: string | null; amended: number | null }>(
    `SELECT decision, context ->> 'applied' AS applied, context ->> 'amended' AS amended FROM trust_evidence_log
     WHERE workspace_id = ? AND action_category = 'graduation-trust-proposal'
       AND context ->> 'curriculumId' = ? ORDER BY created_at DESC, rowid DESC LIMIT 1`,
    [DEFAULT_WS_ID, curriculumId],
  )
  if (!decided) return null
  if (decided.decision === 'rejected') return 'Declined: trust stayed as it was'
  return `${decided.amended ? 'Amended' : 'Ratified'}: ${decided.applied?.replace('→', ' → ')}`
}
