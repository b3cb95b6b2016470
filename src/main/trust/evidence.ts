import { randomUUID } from 'node:crypto'
import type { TrustEvidence, TrustPattern } from '../../contract/index.ts'
import { db, table, value } from '../storage/index.ts'

type NewEvidence = Pick<TrustEvidence, 'workspaceId' | 'actionCategory' | 'decision' | 'context'> &
  Partial<Pick<TrustEvidence, 'platformId' | 'capabilityId' | 'agentId'>>

/** What the user decided, for good: rows are added and read, never changed or deleted. */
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

/** So many approvals, and no refusal, make a kind of action worth a policy. */
export const PROMOTABLE_APPROVALS = 5

export function insertTrustEvidence(decided: NewEvidence): void {
  evidence.insert({ ...decided, id: randomUUID(), createdAt: new Date().toISOString() })
}

/** The newest first. */
export function listTrustEvidenceForAgent(agentId: string, limit = 50): TrustEvidence[] {
  return evidence.where({ agentId }, 'ORDER BY created_at DESC, rowid DESC LIMIT ?', [limit])
}

/** Without a platform, the first group of the category, beginning with the one that has none. */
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

/** One for each category and platform, the latest decision first. */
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

function patterns(which: string, order: string, values: readonly (string | null)[]): TrustPattern[] {
  const groups = db.all<Omit<TrustPattern, 'promotable'>>(
    `SELECT action_category AS actionCategory, platform_id AS platformId,
       SUM(decision = 'approved') AS approvedCount,
       SUM(decision = 'rejected') AS rejectedCount,
       SUM(decision = 'skipped') AS skippedCount,
       MAX(created_at) AS lastDecisionAt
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
