import { randomUUID } from 'node:crypto'
import type { SkillAcquisitionResult, SkillAcquisitionSet } from '../../../contract/index.ts'
import { DEFAULT_WS_ID, db } from '../../frame/storage/index.ts'
import { approvalsChanged } from './changed.ts'
import { indexApproval } from './entries.ts'

/** Keeps the skills found for one wish, until the user has decided on them. Answers their id. */
export function addAcquisitionSet(
  sessionId: string,
  found: Pick<SkillAcquisitionResult, 'query' | 'agentName' | 'candidates' | 'triage'>,
): string {
  const { query, agentName, candidates, triage } = found
  const id = randomUUID()
  db.run(
    `INSERT INTO skill_acquisition_sets
     (id, session_id, query, agent_name, candidates_json, triage_json, created_at) VALUES (?, ?, ?, ?, ?, ?, ?)`,
    [
      id,
      sessionId,
      query,
      agentName,
      JSON.stringify(candidates),
      JSON.stringify(triage),
      new Date().toISOString(),
    ],
  )
  indexApproval(
    'skill-acquisition',
    'skill_acquisition_sets',
    id,
    sessionId,
    `Skill acquisition: "${query}" — ${candidates.length} candidate(s), triage ${triage.route}`,
  )
  return id
}

export const getAcquisitionSet = (id: string): SkillAcquisitionSet | null =>
  db.get<SkillAcquisitionSet>('SELECT * FROM skill_acquisition_sets WHERE id = ?', [id])

/** What the user has done with the skills of a set that no longer waits. */
export function acquisitionOutcome(id: string): string | null {
  const set = getAcquisitionSet(id)
  return set && (set.dismissed_at ? 'Dismissed' : 'Installed')
}

export function dismissAcquisitionSet(id: string, reason?: string): void {
  db.run('UPDATE skill_acquisition_sets SET dismissed_at = ? WHERE id = ?', [new Date().toISOString(), id])
  console.log(
    `[Approvals] acquisition set ${id.slice(0, 8)} dismissed${reason ? ` — ${reason}` : ''} (no skill installed or rejected by this action)`,
  )
  approvalsChanged()
}

/**
 * The sets with a skill that nobody has been given since it was found. What an agent had before doesn't settle a
 * wish, and a skill that is removed again doesn't bring it back.
 */
export const listOpenSets = (): Pick<SkillAcquisitionSet, 'id' | 'query' | 'created_at'>[] =>
  db.all(
    `WITH given AS MATERIALIZED (
       SELECT json_extract(context, '$.skillId') AS skill, max(created_at) AS at FROM trust_evidence_log
       WHERE workspace_id = ? AND action_category = 'skill-install' GROUP BY 1
     )
     SELECT id, query, created_at FROM skill_acquisition_sets AS found WHERE dismissed_at IS NULL AND EXISTS (
       SELECT 1 FROM json_each(iif(json_valid(candidates_json), candidates_json, '[]')) AS candidate
       WHERE NOT EXISTS (
         SELECT 1 FROM given WHERE skill = candidate.value ->> 'id' AND at >= found.created_at))`,
    [DEFAULT_WS_ID],
  )
