import { setTimeout as sleep } from 'node:timers/promises'
import { screen } from 'electron'
import type {
  CuAction,
  CuConsent,
  CuEffect,
  CuExpectation,
  CuMode,
  CuTaskEnded,
  CuTaskProposal,
  CuTokens,
  ScreenRect,
} from '../../../contract/index.ts'
import { unlessAborted } from '../../frame/work/index.ts'
import type { ComputerUseDecision } from '../../records/governance/index.ts'
import { CU_DEBUG_TIMINGS, CU_LIMITS } from './limits.ts'
import type { TypedLine } from './terminals.ts'
import type { CuModelAdapter } from './types.ts'

// The one task that can be under way, and how the user's word reaches it.

/** What a task was started with. */
export interface CuTaskSpec {
  readonly taskId: string
  readonly workspaceId: string
  readonly agentId: string
  readonly sessionId?: string
  readonly goal: string
  /** The agents whose work the goal may quote. */
  readonly workOf?: string
  /** The goal as the model reads it. */
  readonly brief: string
  /** The application's target id, and what people call it. */
  readonly targetApp: string
  readonly targetName: string
  /** What the agent may do with the application at this moment. */
  readonly rights: () => ComputerUseDecision
  readonly mode: CuMode
  readonly consent: CuConsent | null
  readonly effect: CuEffect | null
  readonly computedGateDecision: CuTaskProposal['computedGateDecision']
  readonly actualGateApplied: 'started-ungated' | 'approve-and-start'
  readonly filesystemExpectation: string | null
  readonly expectationType: CuExpectation | 'none'
  readonly iterationCap: number
  /**
   * Where the target's window was when the task began, its title, and the titles of the application's other windows.
   */
  readonly window: ScreenRect
  readonly windowTitle: string
  readonly otherWindows: readonly string[]
}

export interface ActiveCuTask extends CuTaskSpec {
  readonly model: CuModelAdapter
  readonly startedAt: number
  /** Aborted when the task ends, with the reason of the end. */
  readonly signal: AbortSignal
  readonly end: (reason: TaskEnd) => void
  /** What is reported if the user stops the task now. */
  whenStopped: string
  /** While the task waits for the user at its card: takes what they say. */
  hear: ((signal: PauseSignal) => void) | null
  /** Whether a question about a step stands beside the application. */
  isAsking: boolean
  iteration: number
  /** How many steps, and until when, the task may go on before it asks the user. */
  mayIterate: number
  mayRunUntil: number
  /** The task has used up its steps or its time, and waits for the user to give it more. */
  isAtCheckpoint: boolean
  /** The model has already been reminded that the file is missing which has to prove the task done. */
  nudgeUsed: boolean
  /** What the model had used before its latest turn. */
  usedBefore: CuTokens
  /** The change of the displays that the task waits for the user to confirm; else null. */
  topologyChanged: string | null
  /** Where the target's front window is by now. */
  window: ScreenRect
  /** Classes of actions that no longer need the user's approval. */
  readonly effectOverrides: Set<string>
  approveAll: boolean
  /** The agent's rights, in words, when they were last looked at. */
  hadRights: string
  coordRefusals: number
  /**
   * How many times in a row nothing was done, since the window had changed after the model's look at it. Models click into
   * a field each time before they type there, so that has a count of its own.
   */
  readonly changesInARow: Record<'typed' | 'pressed', number>
  /** What was last done with the pointer. */
  lastPress: CuAction | null
  typedLine: TypedLine
  lastError: { readonly iteration: number; readonly type: string } | null
}

export type PauseSignal =
  { readonly type: 'resume' } | { readonly type: 'steer'; readonly instruction: string }

/** Thrown to end a task, also when it has succeeded. */
export class TaskEnd extends Error {
  readonly state: CuTaskEnded['state']
  readonly expectationResult: string | null

  constructor(state: CuTaskEnded['state'], detail: string, expectationResult: string | null = null) {
    super(detail)
    this.state = state
    this.expectationResult = expectationResult
  }
}

export const STOPPED = 'User pressed STOP.'
const UNUSED: CuTokens = { tokensIn: 0, tokensOut: 0, cacheRead: 0, cacheCreation: 0 }

let active: ActiveCuTask | null = null

export interface ActiveTaskInfo extends Pick<CuTaskSpec, 'taskId' | 'goal' | 'workOf' | 'targetApp'> {
  /** Whether the task waits for the user to say something at its card. */
  readonly isWaiting: boolean
  /** Whether it waits for an answer that can only be given beside the application. */
  readonly isAsking?: boolean
  /** Whether it waits for more steps or more time, which only the user can give. */
  readonly isAtCheckpoint?: boolean
}

export const isTaskActive = (): boolean => active !== null
export const getActiveTaskInfo = (): ActiveTaskInfo | null =>
  active && {
    taskId: active.taskId,
    goal: active.goal,
    workOf: active.workOf,
    targetApp: active.targetApp,
    isWaiting: active.hear !== null,
    isAsking: active.isAsking,
    isAtCheckpoint: active.isAtCheckpoint,
  }

export function setUp(spec: CuTaskSpec, model: CuModelAdapter): ActiveCuTask {
  if (active) throw new Error('A computer-use task is already running.')
  const abort = new AbortController()
  const startedAt = Date.now()
  active = {
    ...spec,
    model,
    startedAt,
    signal: abort.signal,
    end: reason => abort.abort(reason),
    whenStopped: STOPPED,
    hear: null,
    isAsking: false,
    isAtCheckpoint: false,
    iteration: 0,
    mayIterate: spec.iterationCap,
    mayRunUntil: startedAt + CU_LIMITS.DEFAULT_WALLCLOCK_CAP_MS,
    nudgeUsed: false,
    usedBefore: UNUSED,
    topologyChanged: null,
    effectOverrides: new Set(),
    approveAll: false,
    hadRights: '',
    coordRefusals: 0,
    changesInARow: { typed: 0, pressed: 0 },
    lastPress: null,
    typedLine: '',
    lastError: null,
  }
  return active
}

/**
 * Heeds that the user may have taken rights back since the task began. Without any it ends, and where they have changed,
 * the user is asked again about what they had approved at once.
 */
export function heedRights(task: ActiveCuTask): void {
  const { decision, reason } = task.rights()
  if (decision === 'block') throw new TaskEnd('HALTED', reason)
  const rights = `${decision}: ${reason}`
  if (rights !== task.hadRights) task.approveAll = false
  task.hadRights = rights
}

export function releaseTask(task: ActiveCuTask): void {
  if (active === task) active = null
}

/** Nothing more is clicked or typed from here on, or not for this conversation. Answers what was stopped. */
export function stopActiveTask(ofSession?: string) {
  if (!active || (ofSession && active.sessionId !== ofSession)) return null
  console.log('[CU:start] STOP requested — abort signalled')
  active.end(new TaskEnd('STOPPED', active.whenStopped))
  const { goal, workOf, targetName: targetApp, sessionId } = active
  return { goal, workOf, targetApp, sessionId }
}

/**
 * When a display is added, removed or changed, windows move. The task then waits until the user says that it can go on.
 */
export function initTopologyGuard(): void {
  const mark = (event: string) => {
    if (!active || active.topologyChanged) return
    active.topologyChanged = event
    console.warn(`[CU:topology] ${event} during task ${active.taskId} — pausing at next iteration boundary`)
  }
  screen.on('display-added', () => mark('display-added'))
  screen.on('display-removed', () => mark('display-removed'))
  screen.on('display-metrics-changed', (_event, _display, changed) => {
    // If only the taskbar has moved, all windows are where they were.
    if (changed.some(each => each !== 'workArea')) mark('display-metrics-changed')
  })
  console.log('[CU:topology] display-change guard installed')
}

/** Passes on what the user says to the waiting task. Answers whether there was one. */
export function signalPausedTask(signal: PauseSignal): boolean {
  const hear = active?.hear
  hear?.(signal)
  return Boolean(hear)
}

export const restTask = (task: ActiveCuTask, ms: number): Promise<void> =>
  sleep(ms, undefined, { signal: task.signal }).catch(() => task.signal.throwIfAborted())

/** Runs a step that may hang, and ends the task if it takes too long. If the step ends later, nothing comes of it. */
export async function withTimeLimit<T>(
  { signal }: Pick<ActiveCuTask, 'signal'>,
  step: string,
  ms: number,
  op: () => Promise<T>,
): Promise<T> {
  signal.throwIfAborted()
  const began = performance.now()
  const late = new AbortController()
  const timer = setTimeout(() => late.abort(new TaskEnd('HALTED', blocked(step, ms))), ms)
  try {
    return await unlessAborted(op(), AbortSignal.any([signal, late.signal]))
  } finally {
    clearTimeout(timer)
    if (CU_DEBUG_TIMINGS) console.log(`[CU:start] ${step} … ${Math.round(performance.now() - began)}ms`)
  }
}

const blocked = (step: string, ms: number) =>
  `Blocked at step '${step}' — exceeded ${ms}ms with no response. The task was halted rather than left hanging.`
