import { randomUUID } from 'node:crypto'
import type { TrustEvidence, TrustPattern } from '../../../contract/index.ts'
import { db, soundJson, table, value } from '../../frame/storage/index.ts'

type NewEvidence = Pick<TrustEvidence, 'workspaceId' | 'actionCategory' | 'decision' | 'context'> &
  Partial<Pick<TrustEvidence, 'platformId' | 'capabilityId' | 'agentId'>>

/** The user's decisions. They are kept for good: rows are only added and read. */
const evidence = table<TrustEvidence>('trust_evidence_log', {
  id: value(),
  workspaceId: value(),
  actionCategory: value(),
  platformId: value(),
  capabilityId: value(),
  agentId: value(),
  decision: value(),
  context: { read: stored => parsed(String(stored)), write: given => JSON.stringify(given) },
  createdAt: value(),
})

/** After so many approvals and no refusal, a policy is suggested for that kind of action. */
export const PROMOTABLE_APPROVALS = 5

export function insertTrustEvidence(decided: NewEvidence): void {
  evidence.insert({ ...decided, id: randomUUID(), createdAt: new Date().toISOString() })
}

/** The decisions about an agent's actions, the newest first. */
export function listTrustEvidenceForAgent(agentId: string, limit = 50): TrustEvidence[] {
  return evidence.where({ agentId }, 'ORDER BY created_at DESC, rowid DESC LIMIT ?', [limit])
}

/**
 * What the user has decided about a category of actions at a platform. If none is named, the actions without a platform
 * come first.
 */
export function getTrustPattern(
  workspaceId: string,
  category: string,
  platformId?: string | null,
): TrustPattern | null {
  const [which, values] = platformId === undefined ? ['', []] : ['AND platform_id = ?', [platformId]]
  const [first] = patterns(`AND action_category = ? ${which}`, 'platform_id LIMIT 1', [
    workspaceId,
    category,
    ...values,
  ])
  return first ?? null
}

/** The decisions summed up by category and platform, the latest first. */
export function listTrustPatterns(workspaceId: string): TrustPattern[] {
  return patterns('', 'lastDecisionAt DESC', [workspaceId])
}

export function recordDeclinedPromotion(workspaceId: string, category: string, reason: string): void {
  db.run(
    `INSERT INTO declined_promotions (id, workspace_id, action_category, reason, declined_at)
     VALUES (?, ?, ?, ?, ?)`,
    [randomUUID(), workspaceId, category, reason, new Date().toISOString()],
  )
}

/** SQLite takes what isn't added up from the row with the MAX: `called` is the latest question's word. */
function patterns(which: string, order: string, values: readonly (string | null)[]): TrustPattern[] {
  const groups = db.all<Omit<TrustPattern, 'promotable'>>(
    `SELECT action_category AS actionCategory, platform_id AS platformId,
       SUM(decision = 'approved') AS approvedCount,
       SUM(decision = 'rejected') AS rejectedCount,
       SUM(decision = 'skipped') AS skippedCount,
       MAX(created_at) AS lastDecisionAt,
       ${soundJson('context')} ->> '$.called' AS called
     FROM trust_evidence_log WHERE workspace_id = ? ${which}
     GROUP BY action_category, platform_id ORDER BY ${order}`,
    values,
  )
  return groups.map(group => ({
    ...group,
    promotable: group.approvedCount >= PROMOTABLE_APPROVALS && group.rejectedCount === 0,
  }))
}

function parsed(text: string): TrustEvidence['context'] {
  try {
    return JSON.parse(text)
  } catch {
    return {}
  }
}
