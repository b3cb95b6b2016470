import type { CuAction, CuTokens } from '../../../contract/index.ts'
import { broadcast } from './news.ts'
import type { Seen } from './observe.ts'
import { type CuIterationRecord, insertCuIteration } from './store.ts'
import type { ActiveCuTask } from './task.ts'

// What a task has done, step by step: for its row in the database, and for its card.

/** One turn of the model, with what it had seen. */
export interface Turn {
  readonly began: number
  readonly seen: Seen
  readonly thumbB64: string
  readonly used: CuTokens
  readonly rationale: string | null
  readonly actions: readonly CuAction[]
  /** The same for all actions of a turn that has several; else null. */
  readonly batchId: string | null
  /** What the gates have found so far. */
  readonly events: string[]
}

type Note = Partial<CuIterationRecord> & Pick<CuIterationRecord, 'outcome'>

/** Notes something that the loop or the user did. Answers the row's id. */
export const noteInAudit = (task: ActiveCuTask, step: Note): string =>
  insertCuIteration({
    taskId: task.taskId,
    iterationN: task.iteration,
    latencyMs: 0,
    tokensIn: 0,
    tokensOut: 0,
    ...step,
  })

/** Notes what became of a turn, or of one of its actions. */
export function noteTurn(
  task: ActiveCuTask,
  turn: Turn,
  outcome: string,
  action: CuAction | null = null,
  more: Partial<Note> = {},
): string {
  const { seen, used, rationale, batchId, events } = turn
  return noteInAudit(task, {
    screenshotPath: seen.screenshotPath,
    axContext: seen.ax,
    transform: seen.transform,
    actionType: action?.type,
    actionParams: action,
    // Beside a text that it types, the model may repeat it.
    rationale: turn.actions.some(({ text }) => text) ? null : rationale,
    guardrailEvents: events,
    outcome,
    latencyMs: elapsed(turn),
    ...used,
    batchId,
    ...more,
  })
}

export const elapsed = ({ began }: Turn): number => Math.round(performance.now() - began)

/** Tells the task's card. */
export function showOnCard(
  task: ActiveCuTask,
  turn: Turn,
  outcome: string,
  action: CuAction | null = null,
): void {
  const { thumbB64, rationale } = turn
  broadcast('cu:iteration', {
    taskId: task.taskId,
    iterationN: task.iteration,
    thumbB64,
    action: action && pick(action),
    rationale,
    outcome,
  })
}

const pick = ({ type, x, y, text, key }: CuAction) => ({ type, x, y, text, key })
