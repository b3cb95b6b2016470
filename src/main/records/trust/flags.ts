/*
 * Keeps flags that name a source agent, a target agent, an entry and a reason. A flag starts as
 * `open`, and the id answered on inserting is what `resolveAnomalyFlag` needs to settle it.
 */
import { randomUUID } from 'node:crypto'
import type { AnomalyFlag, AnomalyFlagStatus } from '../../../contract/index.ts'
import { table, value } from '../../frame/storage/index.ts'

const flags = table<AnomalyFlag>('agent_anomaly_flags', {
  id: value(),
  sourceAgentId: value(),
  targetAgentId: value(),
  flaggedEntry: value(),
  reason: value(),
  status: value(),
  createdAt: value(),
})

/** Adds a flag and answers its id. */
export function insertAnomalyFlag({
  sourceAgentId,
  targetAgentId,
  flaggedEntry,
  reason,
}: Pick<AnomalyFlag, 'sourceAgentId' | 'targetAgentId' | 'flaggedEntry' | 'reason'>): string {
  const id = randomUUID()
  const createdAt = new Date().toISOString()
  flags.insert({ id, sourceAgentId, targetAgentId, flaggedEntry, reason, status: 'open', createdAt })
  return id
}

/** The flags, the newest first. */
export function listAnomalyFlags(status?: AnomalyFlagStatus): AnomalyFlag[] {
  // Flags of the same millisecond have equal times, so the row number decides and the one added
  // later comes first.
  return flags.where({ status }, 'ORDER BY created_at DESC, rowid DESC')
}

export function resolveAnomalyFlag(id: string): void {
  flags.update(id, { status: 'resolved' })
}
