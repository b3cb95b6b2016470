import { setTimeout as sleep } from 'node:timers/promises'
import { screen } from 'electron'
import type {
  CuConsent,
  CuEffect,
  CuExpectation,
  CuMode,
  CuTaskEnded,
  CuTaskProposal,
  CuTokens,
  ScreenRect,
} from '../../contract/index.ts'
import { unlessAborted } from '../work/index.ts'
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
  /** The goal as the model reads it. */
  readonly brief: string
  /** The application's target id, and what people call it. */
  readonly targetApp: string
  readonly targetName: string
  readonly mode: CuMode
  readonly consent: CuConsent | null
  readonly effect: CuEffect | null
  readonly computedGateDecision: CuTaskProposal['computedGateDecision']
  readonly actualGateApplied: 'started-ungated' | 'approve-and-start'
  readonly filesystemExpectation: string | null
  readonly expectationType: CuExpectation | 'none'
  readonly iterationCap: number
  /** The window in which it begins, and the titles of the application's others. */
  readonly window: ScreenRect
  readonly windowTitle: string
  readonly otherWindows: readonly string[]
}

export interface ActiveCuTask extends CuTaskSpec {
  readonly model: CuModelAdapter
  readonly startedAt: number
  /** Ends all that is under way; its reason is the task's end. */
  readonly signal: AbortSignal
  readonly end: (reason: TaskEnd) => void
  /** What is told if the user stops it now. */
  whenStopped: string
  /** Takes the user's word while the task waits for it. */
  hear: ((signal: PauseSignal) => void) | null
  iteration: number
  /** Until the user lets it go on. */
  mayIterate: number
  mayRunUntil: number
  /** Its steps or its time are used up. */
  isAtCheckpoint: boolean
  /** The model was told once that the file is missing which proves it done. */
  nudgeUsed: boolean
  /** What the model had used before its latest turn. */
  usedBefore: CuTokens
  /** The display event after which the user has to say that all is settled. */
  topologyChanged: string | null
  /** Where the target's front window is by now. */
  window: ScreenRect
  /** Action classes that ask no more. */
  readonly effectOverrides: Set<string>
  approveAll: boolean
  coordRefusals: number
  typedLine: TypedLine
  lastError: { readonly iteration: number; readonly type: string } | null
}

export type PauseSignal =
  { readonly type: 'resume' } | { readonly type: 'steer'; readonly instruction: string }

/** Thrown wherever a task comes to its end, the good one included. */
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

export interface ActiveTaskInfo {
  readonly taskId: string
  readonly goal: string
  readonly targetApp: string
  /** For the user's word, at its card. */
  readonly isWaiting: boolean
  /** There, only the user can grant it more steps or time. */
  readonly isAtCheckpoint?: boolean
}

export const isTaskActive = (): boolean => active !== null
export const getActiveTaskInfo = (): ActiveTaskInfo | null =>
  active && {
    taskId: active.taskId,
    goal: active.goal,
    targetApp: active.targetApp,
    isWaiting: active.hear !== null,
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
    isAtCheckpoint: false,
    iteration: 0,
    mayIterate: spec.iterationCap,
    mayRunUntil: startedAt + CU_LIMITS.DEFAULT_WALLCLOCK_CAP_MS,
    nudgeUsed: false,
    usedBefore: UNUSED,
    topologyChanged: null,
    effectOverrides: new Set(),
    approveAll: false,
    coordRefusals: 0,
    typedLine: '',
    lastError: null,
  }
  return active
}

export function release(task: ActiveCuTask): void {
  if (active === task) active = null
}

/** Nothing more is clicked or typed from here on. Answers what was stopped. */
export function stopActiveTask() {
  if (!active) return null
  console.log('[CU:start] STOP requested — abort signalled')
  active.end(new TaskEnd('STOPPED', active.whenStopped))
  const { goal, targetName: targetApp, sessionId } = active
  return { goal, targetApp, sessionId }
}

/** A display that comes, goes or changes moves everything: the task goes on once the user says that all is settled. */
export function initTopologyGuard(): void {
  const mark = (event: string) => {
    if (!active || active.topologyChanged) return
    active.topologyChanged = event
    console.warn(`[CU:topology] ${event} during task ${active.taskId} — pausing at next iteration boundary`)
  }
  screen.on('display-added', () => mark('display-added'))
  screen.on('display-removed', () => mark('display-removed'))
  screen.on('display-metrics-changed', (_event, _display, changed) => {
    // A taskbar that moves leaves all else where it is.
    if (changed.some(each => each !== 'workArea')) mark('display-metrics-changed')
  })
  console.log('[CU:topology] display-change guard installed')
}

/** Whether a task has waited for the user's word, and takes this one. */
export function signalPausedTask(signal: PauseSignal): boolean {
  const hear = active?.hear
  hear?.(signal)
  return Boolean(hear)
}

export const rest = (task: ActiveCuTask, ms: number): Promise<void> =>
  sleep(ms, undefined, { signal: task.signal }).catch(() => task.signal.throwIfAborted())

/** A step that may hang. What comes of it later changes nothing any more. */
export async function guard<T>(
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
