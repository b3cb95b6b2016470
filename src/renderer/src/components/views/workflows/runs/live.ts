import type { Task, WorkflowEvent, WorkflowPendingItem } from '../../../../../../contract/index.ts'
import { markOfWork } from '../../../../../../contract/naming.ts'

export type LiveStatus =
  'running' | 'waiting_join' | 'paused_approval' | 'paused_decision' | 'done' | 'skipped' | 'failed'

/** The state of a step in a run. */
export interface LiveStep {
  readonly status: LiveStatus
  /** For a step that waits for several others: how many of them have finished. */
  readonly joined?: { readonly n: number; readonly total: number }
  /** Why the step stands still while it is running, as a sentence. */
  readonly waitsFor?: string
  readonly mark?: string
}

export type AnswerKind = 'approve' | 'skip' | 'cancel' | 'override'

/** The user's answers to a step, in words. */
export const ANSWERED: Readonly<Record<AnswerKind, string>> = {
  approve: 'Approved',
  skip: 'Skipped',
  cancel: 'Cancelled',
  override: 'Branch overridden',
}

export type PendingItem = WorkflowPendingItem & {
  /** The user's answer, until the run has gone on with it. */
  readonly answered?: AnswerKind
  /** Why the answer was refused. */
  readonly refusal?: string
}

export interface LiveRun {
  readonly id: string
  /** The keys are the steps' numbers, as events have them. */
  readonly steps: ReadonlyMap<number, LiveStep>
  readonly pending: readonly PendingItem[]
  /** Set if the run has failed. It is shown until the next one begins, so that one can see where it has ended. */
  readonly hasFailed?: boolean
}

/** The runs of a workflow that are shown, the newest last. */
export interface Live {
  readonly runs: readonly LiveRun[]
  /** How the last run has ended. The history says why. */
  readonly message: string | null
  /** How many runs have ended since the workflow was opened. */
  readonly ended: number
}

export type LiveChange =
  | WorkflowEvent
  | { readonly type: 'loaded'; readonly runs: readonly LiveRun[] }
  | { readonly type: 'said'; readonly message: string | null }
  | { readonly type: 'answered'; readonly taskId: string; readonly answered: AnswerKind }
  | { readonly type: 'refused'; readonly taskId: string; readonly refusal: string }
  | { readonly type: 'gone'; readonly taskId: string }

export const NOTHING_LIVE: Live = { runs: [], message: null, ended: 0 }

export function runsAfterChange(live: Live, change: LiveChange): Live {
  switch (change.type) {
    case 'loaded':
      return change.runs.length > 0 ? { ...live, runs: change.runs } : live
    case 'said':
      return { ...live, message: change.message }
    case 'answered':
    case 'refused':
    case 'gone':
      return { ...live, runs: live.runs.map(run => settle(run, change)) }
    case 'runStarted': {
      const others = live.runs.filter(run => !run.hasFailed && run.id !== change.runId)
      const run = { id: change.runId, steps: new Map(), pending: [] }
      return { ...live, runs: [...others, run], message: null }
    }
    case 'runCompleted':
      return ended(
        live,
        change.runId,
        `${change.unreached ? 'Done in part.' : 'Completed.'}${change.mark ? ` ${change.mark}.` : ''}`,
      )
    case 'runFailed':
      if (change.reason === 'cancelled') return ended(live, change.runId, 'Cancelled.')
      return {
        runs: live.runs.map(run => (run.id === change.runId ? failed(run) : run)),
        message: 'Run failed.',
        ended: live.ended + 1,
      }
    case 'externalTrigger':
      return live
    default:
      return {
        ...live,
        runs: live.runs.map(run => (run.id === change.runId ? goOn(run, change) : run)),
        message: change.type === 'pendingApproval' || change.type === 'pendingDecision' ? null : live.message,
      }
  }
}

/** Removes a run that has ended. It is then only in the history. */
const ended = (live: Live, runId: string, message: string): Live => ({
  runs: live.runs.filter(({ id }) => id !== runId),
  message,
  ended: live.ended + 1,
})

type Settlement = Extract<LiveChange, { type: 'answered' | 'refused' | 'gone' }>

function settle(run: LiveRun, change: Settlement): LiveRun {
  const { taskId } = change
  if (change.type === 'gone') return { ...run, pending: without(run, taskId) }
  const { answered, refusal } = { answered: undefined, refusal: undefined, ...change }
  return {
    ...run,
    pending: run.pending.map(item => (item.taskId === taskId ? { ...item, answered, refusal } : item)),
  }
}

const without = (run: LiveRun, taskId: string) => run.pending.filter(item => item.taskId !== taskId)

type StepEvent = Extract<WorkflowEvent, { stepOrder: number }>

function goOn(run: LiveRun, event: StepEvent): LiveRun {
  const { type, taskId, stepOrder } = event
  const at = (status: LiveStatus, joined?: LiveStep['joined']) =>
    new Map(run.steps).set(stepOrder, { status, joined })
  switch (type) {
    case 'stepStarted': {
      // The step was approved, perhaps elsewhere, so its question is removed. If the user has answered it here, the
      // card stays and says that it runs.
      const pending = run.pending.filter(item => item.taskId !== taskId || item.answered)
      return { ...run, steps: at('running'), pending }
    }
    case 'stepWaitsFor': {
      const { waitsFor } = event
      const step: LiveStep = { status: 'running', ...(waitsFor && { waitsFor }) }
      return { ...run, steps: new Map(run.steps).set(stepOrder, step) }
    }
    case 'stepWaiting':
      return { ...run, steps: at('waiting_join', { n: event.n, total: event.total }) }
    case 'pendingApproval':
      return { ...run, steps: at('paused_approval'), pending: [...without(run, taskId), event] }
    case 'pendingDecision':
      return { ...run, steps: at('paused_decision'), pending: [...without(run, taskId), event] }
    case 'stepCorrected':
      return { ...run, pending: run.pending.map(item => (item.taskId === taskId ? event : item)) }
    case 'stepCompleted': {
      const steps = new Map(run.steps).set(stepOrder, { status: 'done', mark: event.mark })
      return { ...run, steps, pending: without(run, taskId) }
    }
    case 'stepSkipped':
      return { ...run, steps: at('skipped'), pending: without(run, taskId) }
  }
}

/** The run after it has failed. Steps that were at work have failed as well, and none waits any longer. */
function failed(run: LiveRun): LiveRun {
  const steps = [...run.steps].flatMap(([order, step]): [number, LiveStep][] => {
    if (step.status === 'waiting_join') return []
    return [[order, URGENCY[step.status] > 0 ? { status: 'failed' } : step]]
  })
  return { id: run.id, steps: new Map(steps), pending: [], hasFailed: true }
}

/**
 * If several runs are at the same step, the state with the higher number is shown. Steps that wait for the user come
 * first.
 */
const URGENCY: Readonly<Record<LiveStatus, number>> = {
  paused_approval: 3,
  paused_decision: 3,
  running: 2,
  waiting_join: 1,
  done: 0,
  skipped: 0,
  failed: 0,
}

/** How many runs are working at a step, or wait there for the user. */
export const runsAt = (runs: readonly LiveRun[], order: number): number =>
  runs.filter(({ steps }) => URGENCY[steps.get(order)?.status ?? 'done'] > 1).length

/** The state of each step as it is shown: that of the newest run, unless another run is working there or waits. */
export function shownSteps(runs: readonly LiveRun[]): ReadonlyMap<number, LiveStep> {
  const shown = new Map(runs.at(-1)?.steps)
  for (const run of runs.slice(0, -1)) {
    for (const [order, step] of run.steps) {
      const urgency = URGENCY[step.status]
      const other = shown.get(order)
      if (urgency > 0 && (!other || urgency > URGENCY[other.status])) shown.set(order, step)
    }
  }
  return shown
}

/**
 * The end of the ids of a card's controls. The newest card has ids without one, by which the chief finds it. If two
 * controls had the same id, none would be found after the newer one is removed.
 */
export const idEnd = ({ taskId, kind }: PendingItem, waiting: readonly PendingItem[]): string =>
  waiting.findLast(item => item.kind === kind && !item.answered)?.taskId === taskId ? '' : `.${taskId}`

const TASK_STATUS: Partial<Record<Task['status'], LiveStatus>> = {
  running: 'running',
  waiting_join: 'waiting_join',
  paused_approval: 'paused_approval',
  paused_decision: 'paused_decision',
  done: 'done',
  cancelled: 'skipped',
  error: 'failed',
}

/** The state of a run that began before this page was opened. */
export function runSoFar(
  id: string,
  tasks: readonly Task[],
  pending: readonly WorkflowPendingItem[],
): LiveRun {
  const steps = tasks.flatMap((task): [number, LiveStep][] => {
    const { status, workflowStepOrder, waitsFor } = task
    const live = TASK_STATUS[status]
    return live && workflowStepOrder !== null
      ? [[workflowStepOrder, { status: live, waitsFor, mark: markOfWork(task) }]]
      : []
  })
  return { id, steps: new Map(steps), pending }
}

/** What the runs' steps are waiting for, each reason once. */
export const waitsIn = (runs: readonly LiveRun[]): readonly string[] => [
  ...new Set(runs.flatMap(({ steps }) => [...steps.values()].flatMap(({ waitsFor }) => waitsFor ?? []))),
]
