import type { AgentTrustStats, TrustMode, TrustSuggestion } from '../../../contract/index.ts'
import { type Column, db, table, value } from '../../frame/storage/index.ts'

type TrustRecord = Omit<AgentTrustStats, 'approvalRate'>

const MODES: readonly unknown[] = ['supervised', 'semi', 'autonomous'] satisfies TrustMode[]

const mode: Column<TrustMode> = {
  read: stored => (MODES.includes(stored) ? (stored as TrustMode) : 'supervised'),
  write: given => given,
}
const counter: Column<number> = { read: Number, write: given => given }

const records = table<TrustRecord>('agents', {
  trustMode: mode,
  tasksCompleted: counter,
  tasksApproved: counter,
  tasksRevised: counter,
  tasksRejected: counter,
  tasksRejectedWrongIntent: counter,
  tasksRejectedWorkflowSkip: counter,
  tasksRejectedQuality: counter,
  trustSuggestion: value(),
  trustSuggestedAt: value(),
})

const NEWCOMER: TrustRecord = {
  trustMode: 'supervised',
  tasksCompleted: 0,
  tasksApproved: 0,
  tasksRevised: 0,
  tasksRejected: 0,
  tasksRejectedWrongIntent: 0,
  tasksRejectedWorkflowSkip: 0,
  tasksRejectedQuality: 0,
  trustSuggestion: null,
  trustSuggestedAt: null,
}

/** How an agent's tasks have turned out. An unknown agent has the record of a new one. */
export function getAgentTrustStats(agentId: string): AgentTrustStats {
  const record = records.get(agentId) ?? NEWCOMER
  return { ...record, approvalRate: approvalRate(record) }
}

/** Sets how far an agent is trusted, as the user has decided. A suggestion is settled with that. */
export function setTrustMode(agentId: string, trustMode: TrustMode): void {
  const decided = { trustMode, trustSuggestion: null, trustSuggestedAt: null }
  records.update(agentId, decided)
}

export function storeSuggestion(agentId: string, suggestion: TrustSuggestion | null): void {
  db.run('UPDATE agents SET trust_suggestion = ?, trust_suggested_at = CURRENT_TIMESTAMP WHERE id = ?', [
    suggestion,
    agentId,
  ])
}

/**
 * How much of the judged work was approved. Misunderstood and skipped tasks are left out, since they say nothing about
 * its quality.
 */
function approvalRate({ tasksApproved, tasksRevised, tasksRejectedQuality }: TrustRecord): number {
  const judged = tasksApproved + tasksRevised + tasksRejectedQuality
  return judged === 0 ? 0 : percentage(tasksApproved, judged)
}

/**
 * A whole percentage. It multiplies first, since a half that has become a little less by dividing would be rounded
 * down.
 */
export const percentage = (part: number, whole: number): number => Math.round((part * 100) / whole)
