/*
 * Keeps what agents report in one table and moves each report through its statuses. Both status
 * changes go through one private function, which reads the row, rejects an immutable one and only
 * then writes. The anomaly list joins stored findings with flags from the trust module, which are
 * converted to the same shape while reading. Such a converted flag has no row here, so looking up
 * its id in this table doesn't lead to it.
 */
import { randomUUID } from 'node:crypto'
import type { AnomalyFlag, Finding, FindingStatus } from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { flag, json, table, value } from '../../frame/storage/index.ts'
import { firstPart } from '../../frame/text/index.ts'
import { listAnomalyFlags } from '../trust/index.ts'

type NewFinding = Omit<Finding, 'id' | 'createdAt' | 'surfacedAt'> & Partial<Pick<Finding, 'surfacedAt'>>

/** What system agents report. They never send the user a message themselves. */
const findings = table<Finding>('system_findings', {
  id: value(),
  workspaceId: value(),
  producer: value(),
  kind: value(),
  title: value(),
  contentStructured: json(),
  contentMd: value(),
  immutable: flag(),
  status: value(),
  surfacedAt: value(),
  createdAt: value(),
})

export function insertFinding(finding: NewFinding): Finding {
  return findings.insert({ ...finding, id: randomUUID(), createdAt: new Date().toISOString() })
}

export const getFinding = (id: string): Finding | null => findings.get(id)

/** The findings of a workspace, the newest first. */
export function listFindings(
  workspaceId: string,
  { kind, status }: { readonly kind?: string; readonly status?: FindingStatus } = {},
): Finding[] {
  // Findings created in the same millisecond have equal times; the rowid then puts the later
  // insert first.
  return findings.where({ workspaceId, kind, status }, 'ORDER BY created_at DESC, rowid DESC')
}

export function acknowledgeFinding(id: string): void {
  // The present status isn't checked, so acknowledging again replaces the earlier surfacedAt.
  setStatus(id, { status: 'acknowledged', surfacedAt: new Date().toISOString() })
}

export function resolveFinding(id: string): void {
  setStatus(id, { status: 'resolved' })
}

export function refuseImmutable({ id, immutable }: Finding): void {
  if (immutable) throw new ExplainedError(`Finding ${id} is immutable — status cannot be changed`)
}

/** What is suspicious in the memory of agents: findings and the flags that agents raised, the newest first. */
export function listAnomalyFindings(workspaceId: string): Finding[] {
  const found = listFindings(workspaceId, { kind: 'anomaly_flag' })
  const flagged = listAnomalyFlags().map(raised => asFinding(raised, workspaceId))
  // The sort is stable: at equal times stored findings come before flags.
  return [...found, ...flagged].sort((a, b) => compare(b.createdAt, a.createdAt))
}

function setStatus(id: string, change: Partial<Pick<Finding, 'status' | 'surfacedAt'>>): void {
  const finding = getFinding(id)
  // An unknown id is passed over silently, so both callers end without an error.
  if (!finding) return
  refuseImmutable(finding)
  findings.update(id, change)
}

function asFinding(
  { id, sourceAgentId, targetAgentId, flaggedEntry, reason, status, createdAt }: AnomalyFlag,
  workspaceId: string,
): Finding {
  // The flags are fetched without a workspace, so each gets the one that was asked for.
  return {
    id,
    workspaceId,
    producer: 'memory_manager',
    kind: 'anomaly_flag',
    title: `Anomaly: ${firstPart(flaggedEntry, 60)}`,
    contentStructured: { sourceAgentId, targetAgentId, flaggedEntry },
    contentMd: `**Flagged entry:** ${flaggedEntry}\n\n**Reason:** ${reason}`,
    immutable: false,
    status,
    surfacedAt: null,
    createdAt,
  }
}

/**
 * Gives 1, 0 or -1 by plain text order, which matches time order for ISO timestamps of one format.
 */
const compare = (a: string, b: string) => Number(a > b) - Number(a < b)
