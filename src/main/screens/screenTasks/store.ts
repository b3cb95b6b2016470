import { randomUUID } from 'node:crypto'
import type { CuConsent, CuEffect, CuExpectation, CuMode, CuTaskEnded } from '../../../contract/index.ts'
import { messageOf } from '../../frame/errors/index.ts'
import { db } from '../../frame/storage/index.ts'
import { settleRecording, settleRecordings } from './recording.ts'

export interface CuTaskRecord {
  readonly id: string
  readonly workspaceId: string
  readonly agentId: string
  /** The conversation that hears how it ended. */
  readonly sessionId?: string | null
  readonly goal: string
  /** Its id, as the system knows it. */
  readonly targetApp: string
  readonly tier: number
  readonly model: string
  readonly mode: CuMode
  readonly filesystemExpectation?: string | null
  readonly expectationType?: CuExpectation | 'none'
  readonly consent?: CuConsent | null
  readonly effect?: CuEffect | null
  readonly computedGateDecision?: 'would-gate' | 'would-start-ungated'
  readonly actualGateApplied?: 'approve-and-start' | 'started-ungated'
}

export interface CuTaskTotals {
  readonly iterations: number
  readonly tokensIn: number
  readonly tokensOut: number
}

/** One step: a turn of the model, an action, or something that the loop or the user did. */
export interface CuIterationRecord {
  readonly taskId: string
  readonly iterationN: number
  readonly screenshotPath?: string | null
  /** What was measured before the action. */
  readonly axContext?: object | null
  readonly transform?: object | null
  readonly actionType?: string | null
  readonly actionParams?: object | null
  readonly rationale?: string | null
  readonly guardrailEvents?: readonly string[]
  readonly outcome: string
  readonly latencyMs: number
  readonly tokensIn: number
  readonly tokensOut: number
  readonly cacheRead?: number | null
  readonly cacheCreation?: number | null
  /** The same for all actions of one turn. */
  readonly batchId?: string | null
}

export type CuIterationPatch = Partial<
  Pick<CuIterationRecord, 'outcome' | 'actionParams' | 'guardrailEvents' | 'latencyMs'>
>

export interface CuStatementCheck {
  readonly name: string
  readonly ok: boolean
  readonly error?: string
}

const insertInto = (table: string, ...columns: readonly string[]) =>
  `INSERT INTO ${table} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`

/**
 * The statements that record a task. If one of them doesn't work, no task may begin, since nobody could tell afterwards
 * what it did.
 */
const CU_STATEMENTS = {
  insertCuTask: insertInto(
    'computer_use_tasks',
    ...['id', 'workspace_id', 'agent_id', 'goal', 'target_app', 'tier', 'model', 'mode', 'created_at'],
    ...['filesystem_expectation', 'expectation_type', 'consent', 'effect'],
    ...['computed_gate_decision', 'actual_gate_applied', 'session_id'],
  ),
  finalizeCuTask: `UPDATE computer_use_tasks SET terminal_state = ?, iterations = ?, tokens_in = ?, tokens_out = ?,
    expectation_result = ?, ended_at = ? WHERE id = ?`,
  insertCuIteration: insertInto(
    'computer_use_iterations',
    ...['id', 'task_id', 'iteration_n', 'ts', 'screenshot_path', 'ax_context_json', 'transform_json'],
    ...['action_type', 'action_params_json', 'model_rationale', 'guardrail_events_json', 'outcome'],
    ...['latency_ms', 'tokens_in', 'tokens_out', 'cache_read_tokens', 'cache_creation_tokens', 'batch_id'],
  ),
  updateCuIteration: `UPDATE computer_use_iterations SET outcome = COALESCE(?, outcome),
    action_params_json = COALESCE(?, action_params_json), latency_ms = COALESCE(?, latency_ms),
    guardrail_events_json = COALESCE(?, guardrail_events_json) WHERE id = ?`,
}

const now = () => new Date().toISOString()
/** What is typed can be a password, and a field then holds it. Neither is kept. */
const TYPED = ['text', 'focusedValue']
const asJson = (content: object | null = null) =>
  JSON.stringify(content, (name, value) => (TYPED.includes(name) ? undefined : value))

export function insertCuTask(task: CuTaskRecord): void {
  db.run(CU_STATEMENTS.insertCuTask, [
    ...[task.id, task.workspaceId, task.agentId, task.goal, task.targetApp, task.tier, task.model, task.mode],
    ...[now(), task.filesystemExpectation ?? null, task.expectationType ?? null],
    ...[task.consent ?? null, task.effect ?? null],
    ...[task.computedGateDecision ?? null, task.actualGateApplied ?? null, task.sessionId ?? null],
  ])
}

/** Records a task's end. Its screenshots are deleted then, unless the user has them recorded. */
export function finalizeCuTask(
  id: string,
  state: CuTaskEnded['state'] | 'FAILED',
  { iterations, tokensIn, tokensOut }: CuTaskTotals,
  expectationResult: string | null = null,
): void {
  const values = [state, iterations, tokensIn, tokensOut, expectationResult, now(), id]
  db.run(CU_STATEMENTS.finalizeCuTask, values)
  void settleRecording(id)
}

/** Answers the row's id. */
export function insertCuIteration(step: CuIterationRecord): string {
  const id = randomUUID()
  db.run(CU_STATEMENTS.insertCuIteration, [
    ...[id, step.taskId, step.iterationN, now(), step.screenshotPath ?? null],
    ...[asJson(step.axContext), asJson(step.transform), step.actionType ?? null, asJson(step.actionParams)],
    ...[step.rationale ?? null, asJson(step.guardrailEvents ?? []), step.outcome, step.latencyMs],
    ...[step.tokensIn, step.tokensOut, step.cacheRead ?? null, step.cacheCreation ?? null],
    step.batchId ?? null,
  ])
  return id
}

/** Writes what the patch carries. */
export function updateCuIteration(id: string, patch: CuIterationPatch): void {
  const { outcome = null, actionParams, guardrailEvents, latencyMs = null } = patch
  const params = actionParams === undefined ? null : asJson(actionParams)
  const events = guardrailEvents ? asJson(guardrailEvents) : null
  db.run(CU_STATEMENTS.updateCuIteration, [outcome, params, latencyMs, events, id])
}

let unavailable: string | null = null

/** Why no task can begin until the application has been started anew, or null. */
export const cuUnavailableReason = (): string | null => unavailable

/** A task that an earlier process has left without an end. */
export interface OrphanedCuTask {
  readonly id: string
  readonly sessionId: string | null
  readonly goal: string
  readonly targetApp: string
  readonly iterations: number
}

/** At each start: tries the statements without running them, and closes what a crash has left open. */
export function runCuSelfCheck(tellOf: (orphan: OrphanedCuTask) => void): CuStatementCheck[] {
  const checks = Object.entries(CU_STATEMENTS).map(([name, sql]) => check(name, sql))
  const failed = checks.filter(({ ok }) => !ok)
  const reasons = failed.map(({ name, error }) => `${name}: ${error}`).join('; ')
  unavailable = reasons
    ? `Computer use is unavailable — ${failed.length} database statement(s) failed to prepare at startup: ${reasons}`
    : null
  if (unavailable) {
    console.error(`[CU:selfcheck] ${unavailable}`)
    return checks
  }
  try {
    const orphans = reconcileOrphanedCuTasks()
    if (orphans.length > 0) console.warn(`[CU:store] ${orphans.length} task(s) were cut off → ORPHANED`)
    for (const orphan of orphans) tellOf(orphan)
  } catch (error) {
    console.warn('[CU:selfcheck] orphan reconciliation failed:', error)
  }
  void settleRecordings()
  return checks
}

function check(name: string, sql: string): CuStatementCheck {
  try {
    db.check(sql)
    return { name, ok: true }
  } catch (error) {
    return { name, ok: false, error: messageOf(error) }
  }
}

const reconcileOrphanedCuTasks = (): OrphanedCuTask[] =>
  db.all(
    `UPDATE computer_use_tasks SET terminal_state = 'ORPHANED', ended_at = ?, iterations =
        (SELECT COALESCE(MAX(iteration_n), 0) FROM computer_use_iterations WHERE task_id = computer_use_tasks.id)
      WHERE COALESCE(terminal_state, '') = '' AND ended_at IS NULL
      RETURNING id, session_id AS sessionId, goal, target_app AS targetApp, iterations`,
    [now()],
  )
