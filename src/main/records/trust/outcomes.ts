import { randomUUID } from 'node:crypto'
import type { RejectionCategory, TaskOutcome } from '../../../contract/index.ts'
import { db, table, value } from '../../frame/storage/index.ts'
import { besideEnvelopes, firstPart } from '../../frame/text/index.ts'
import { evaluateTrustSuggestion } from './suggestion.ts'

/** What became of one task of an agent. */
export interface AgentOutcome {
  /** Ids grow with time, so they can be sorted by it. */
  readonly id: string
  readonly agentId: string
  readonly taskId: string | null
  readonly taskText: string | null
  readonly outcome: TaskOutcome
  readonly rejectionCategory: RejectionCategory | null
  readonly note: string | null
  readonly createdAt: string
}

export interface TaskContext {
  readonly taskId?: string
  readonly taskText?: string
  readonly note?: string
}

const outcomes = table<AgentOutcome>('agent_outcomes', {
  id: value(),
  agentId: value(),
  taskId: value(),
  taskText: value(),
  outcome: value(),
  rejectionCategory: value(),
  note: value(),
  createdAt: value(),
})

const KEPT_CHARACTERS = 500

const COUNTERS = {
  approved: ['tasks_completed', 'tasks_approved'],
  revised: ['tasks_completed', 'tasks_revised'],
  quality: ['tasks_completed', 'tasks_rejected', 'tasks_rejected_quality'],
  wrong_intent: ['tasks_rejected', 'tasks_rejected_wrong_intent'],
  workflow_skip: ['tasks_rejected', 'tasks_rejected_workflow_skip'],
} as const satisfies Record<Exclude<TaskOutcome, 'rejected'> | RejectionCategory, readonly string[]>

let outcomeSeq = 0

/**
 * Notes how a task has turned out. A rejection without a category is about quality. It replaces the approval that the
 * task got when it was finished.
 */
export function recordTaskOutcome(
  agentId: string,
  outcome: TaskOutcome,
  category?: RejectionCategory | null,
  context: TaskContext = {},
): void {
  const kind = outcome === 'rejected' ? (category ?? 'quality') : outcome
  if (kind === 'quality' && isApproved(agentId, context.taskId)) count(agentId, COUNTERS.approved, -1)
  log(agentId, outcome, category ?? null, context)
  count(agentId, COUNTERS[kind])
  evaluateTrustSuggestion(agentId)
}

/** The outcomes of an agent's tasks, the oldest first. With `sinceId`, only those after that outcome. */
export function listAgentOutcomes(agentId: string, sinceId = ''): AgentOutcome[] {
  return outcomes.all('WHERE agent_id = ? AND id > ? ORDER BY id', [agentId, sinceId])
}

/** Forgets what these tasks were about, since they are removed for good. How they turned out still counts. */
export function forgetTaskTexts(taskIds: readonly string[]): void {
  db.run('UPDATE agent_outcomes SET task_text = NULL WHERE task_id IN (SELECT value FROM json_each(?))', [
    JSON.stringify(taskIds),
  ])
}

function isApproved(agentId: string, taskId = ''): boolean {
  const [last] = outcomes.all('WHERE agent_id = ? AND task_id = ? ORDER BY id DESC LIMIT 1', [
    agentId,
    taskId,
  ])
  return last?.outcome === 'approved'
}

/** Adds an outcome to the log. If that fails it is ignored, since trust depends on the counters alone. */
function log(
  agentId: string,
  outcome: TaskOutcome,
  rejectionCategory: RejectionCategory | null,
  { taskId, taskText, note }: TaskContext,
): void {
  try {
    outcomes.insert({
      id: nextId(),
      agentId,
      taskId,
      taskText: taskText && firstPart(besideEnvelopes(taskText), KEPT_CHARACTERS),
      outcome,
      rejectionCategory,
      note: note?.slice(0, KEPT_CHARACTERS),
      createdAt: new Date().toISOString(),
    })
  } catch (error) {
    console.warn(`[Trust] An outcome of agent ${agentId} is missing in the log:`, error)
  }
}

function count(agentId: string, counters: readonly string[], by: 1 | -1 = 1): void {
  const increments = counters.map(name => `${name} = COALESCE(${name}, 0) + ${by}`).join(', ')
  db.run(`UPDATE agents SET ${increments} WHERE id = ?`, [agentId])
}

function nextId(): string {
  const time = String(Date.now()).padStart(14, '0')
  const number = String(outcomeSeq++).padStart(6, '0')
  return `${time}-${number}-${randomUUID()}`
}
