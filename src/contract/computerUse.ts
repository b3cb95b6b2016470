import type { ScreenPoint } from './control.ts'

export type CuMode = 'supervised' | 'semi-auto' | 'auto'
export type CuConsent = 'explicit' | 'inferred'
export type CuEffect = 'read-only' | 'reversible' | 'destructive'
export type CuExpectation = 'exists' | 'modified-after-start'

/** A task as the chief proposes it. */
export interface CuTaskProposal {
  readonly id: string
  readonly goal: string
  readonly targetApp: string
  readonly consent: CuConsent
  readonly effect: CuEffect
  readonly computedGateDecision: 'would-gate' | 'would-start-ungated'
  /** The file that proves the task done. */
  readonly filesystemExpectation: string | null
  readonly expectationType: CuExpectation
}

export interface CuStartRequest {
  readonly workspaceId?: string
  readonly agentId: string
  /** The conversation that receives the result. */
  readonly sessionId?: string
  /** The proposal that stands there. */
  readonly proposalId?: string
  readonly goal: string
  readonly targetApp: string
  readonly mode: CuMode
  readonly consent?: CuConsent
  readonly effect?: CuEffect
  readonly filesystemExpectation?: string | null
  readonly expectationType?: CuExpectation
}

export type CuStartResult = { ok: true; taskId: string; model: string } | { ok: false; reason: string }

/** What one action needs; the other fields are absent. */
export interface CuAction {
  readonly type: string
  readonly x?: number
  readonly y?: number
  readonly x2?: number
  readonly y2?: number
  readonly text?: string
  readonly key?: string
  readonly durationSec?: number
  readonly scrollDirection?: string
  readonly scrollAmount?: number
  readonly ref?: number
  readonly expect?: string
}

export interface CuIterationFeed {
  readonly taskId: string
  readonly iterationN: number
  /** A small picture of the whole screenshot, as a PNG's base64 text; empty if there is none. */
  readonly thumbB64: string
  readonly action: Pick<CuAction, 'type' | 'x' | 'y' | 'text' | 'key'> | null
  readonly rationale: string | null
  readonly outcome: string
}

/** An action that waits for the user's approval. */
export interface CuActionPending {
  readonly taskId: string
  readonly iterationN: number
  readonly action: CuAction
  readonly rationale: string | null
  readonly flags: readonly string[]
  readonly mode: CuMode
  readonly popupDisplayId?: number
  /** The action goes beyond what the task declared. */
  readonly escalation?: true
}

export interface CuTokens {
  readonly tokensIn: number
  readonly tokensOut: number
  readonly cacheRead: number
  readonly cacheCreation: number
}

export interface CuTaskStarted {
  readonly sessionId: string | null
  readonly taskId: string
  readonly goal: string
  readonly targetApp: string
  readonly tier: number
  readonly model: string
  readonly mode: CuMode
}

export interface CuTaskPaused {
  readonly taskId: string
  readonly iterationN: number
  readonly actionType: string
  /** What the user is asked, unless they have declined the action. */
  readonly question?: string
}

export interface CuCapReached {
  readonly taskId: string
  readonly kind: 'iteration' | 'wallclock'
  readonly detail: string
  readonly iterations: number
  /** What a continue adds: iterations, or minutes at the wall clock. */
  readonly grant: number
}

export interface CuTaskEnded {
  /** Absent when the task failed before it began. */
  readonly sessionId?: string | null
  readonly taskId: string
  /** The last one is told after a restart. */
  readonly state: 'DONE' | 'STOPPED' | 'HALTED' | 'FAILED-EXPECTATION' | 'ORPHANED'
  readonly detail: string
  readonly expectationResult: string | null
  readonly cost: (CuTokens & { readonly iterations: number }) | null
}

export type ApprovalDecision =
  | 'approve'
  | 'decline'
  | 'approve-all'
  /** Nobody has answered, and nobody will. */
  | 'cancelled'

/** Where on the screen an action goes: one point, or both ends of a drag. */
export interface CuAim {
  /** The file of the picture in which they count. */
  readonly picture: string
  readonly points: readonly ScreenPoint[]
}

/** What the window beside the target asks. */
export interface CuQuestion {
  readonly title: string
  /** All that is done once the user approves, in this order. */
  readonly steps: readonly string[]
  readonly reason: string
  readonly aim?: CuAim
  readonly flags: readonly string[]
  readonly allLabel?: string
  readonly isEscalation: boolean
  /** Those that answer it, as the system writes them. */
  readonly shortcuts: { readonly approve?: string; readonly decline?: string }
}

/** What the line at the screen's edge says. */
export interface CuActingLine {
  readonly targetName: string
  readonly endsWithEscape: boolean
}

export interface ComputerUseReports {
  'cu:approvalDecision': (decision: ApprovalDecision) => void
}

export interface ComputerUseRequests {
  'cu:availableModels': () => { id: string; label: string }[]
  'cu:getModel': () => string
  'cu:setModel': (modelId: string) => string
  'cu:start': (opts: CuStartRequest) => CuStartResult
  'cu:stop': () => { ok: true } | { ok: false; reason: string }
  'cu:resume': () => { ok: boolean }
  'cu:steer': (instruction: string) => { ok: boolean }
  'cu:diagApprovalFocus': (targetApp: string) => {
    targetApp: string
    before: string | null
    after: string | null
    identical: boolean
  }
  'cu:getCap': () => number
  'cu:setCap': (n: number) => number
  /** What pages have heard of the latest task, for one that wasn't there yet. */
  'cu:getNews': () => readonly CuNews[]
}

/** One push about a task. */
export type CuNews = {
  [C in keyof ComputerUsePushes]: {
    readonly channel: C
    readonly payload: Parameters<ComputerUsePushes[C]>[0]
  }
}[keyof ComputerUsePushes]

export interface ComputerUsePushes {
  /** Whether the task acts right now, and not waits for the user; and whether Escape would stop it. */
  'cu:acting': (acting: { taskId: string; isActing: boolean; endsWithEscape: boolean }) => void
  'cu:taskStarted': (start: CuTaskStarted) => void
  'cu:iteration': (iteration: CuIterationFeed) => void
  'cu:actionPending': (pending: CuActionPending) => void
  'cu:taskPaused': (pause: CuTaskPaused) => void
  'cu:taskResumed': (resumption: { taskId: string; note: string }) => void
  'cu:capReached': (cap: CuCapReached) => void
  'cu:progress': (
    progress: CuTokens & {
      taskId: string
      iterations: number
      elapsedMs: number
      /** Why the model's vendor doesn't answer yet, if it is busy. */
      waitsFor: string | null
    },
  ) => void
  'cu:taskEnded': (end: CuTaskEnded) => void
}
