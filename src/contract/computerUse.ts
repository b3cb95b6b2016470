import type { ScreenPoint } from './control.ts'

export type CuMode = 'supervised' | 'semi-auto' | 'auto'
export type CuConsent = 'explicit' | 'inferred'
export type CuEffect = 'read-only' | 'reversible' | 'destructive'
export type CuExpectation = 'exists' | 'modified-after-start'

/** A task on the screen, as the chief proposes it. */
export interface CuTaskProposal {
  readonly id: string
  readonly goal: string
  readonly targetApp: string
  readonly consent: CuConsent
  readonly effect: CuEffect
  readonly computedGateDecision: 'would-gate' | 'would-start-ungated'
  /** The file that has to exist when the task is done. */
  readonly filesystemExpectation: string | null
  readonly expectationType: CuExpectation
}

export interface CuStartRequest {
  readonly workspaceId?: string
  readonly agentId: string
  /** The conversation that is told the result. */
  readonly sessionId?: string
  /** The proposal in that conversation from which the task was started. */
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

/** An action on the screen. Only the fields that it needs are there. */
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
  /** The name and the role of the control that it uses. */
  readonly expect?: string
  readonly role?: string
}

export interface CuIterationFeed {
  readonly taskId: string
  readonly iterationN: number
  /** A small picture of the whole screen, as PNG in base64; empty if there is none. */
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
  /** Set if the action goes beyond what was declared for the task. */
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
  /** Whose task it is. */
  readonly agentId: string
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
  /** The question to the user; absent if they have declined the action. */
  readonly question?: string
}

export interface CuCapReached {
  readonly taskId: string
  readonly kind: 'iteration' | 'wallclock'
  readonly detail: string
  readonly iterations: number
  /** How much the task gets if the user lets it go on, in steps or in minutes. */
  readonly grant: number
}

export interface CuTaskEnded {
  /** Absent if the task has failed before it began. */
  readonly sessionId?: string | null
  readonly taskId: string
  /** How the task has ended. "ORPHANED" means that the application ended first, and is told after the restart. */
  readonly state: 'DONE' | 'STOPPED' | 'HALTED' | 'FAILED-EXPECTATION' | 'ORPHANED'
  readonly detail: string
  readonly expectationResult: string | null
  readonly cost: (CuTokens & { readonly iterations: number }) | null
}

export type ApprovalDecision =
  | 'approve'
  | 'decline'
  | 'approve-all'
  /** Nobody has answered, and nobody can any more. */
  | 'cancelled'

/** Where on the screen an action goes: one point, or both ends of a drag. */
export interface CuAim {
  /** The file of the picture to which the points belong. */
  readonly picture: string
  readonly points: readonly ScreenPoint[]
}

/** A step of more characters or lines scrolls by itself there, so that nothing is out of sight that is pressed after it. */
export const isLongStep = (step: string): boolean => step.length > 80 || step.split('\n').length > 4

/** The question in the window beside the target. */
export interface CuQuestion {
  readonly title: string
  /** Everything that will be done after the approval, in this order. */
  readonly steps: readonly string[]
  readonly reason: string
  readonly aim?: CuAim
  readonly flags: readonly string[]
  readonly allLabel?: string
  readonly isEscalation: boolean
  /** The shortcuts that answer it, as the system writes them. */
  readonly shortcuts: { readonly approve?: string; readonly decline?: string }
}

/** The text of the line at the screen's edge. */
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
  /** Everything that pages were told about the latest task, for a page that was opened later. */
  'cu:getNews': () => readonly CuNews[]
}

/** A message to the pages about a task. */
export type CuNews = {
  [C in keyof ComputerUsePushes]: {
    readonly channel: C
    readonly payload: Parameters<ComputerUsePushes[C]>[0]
  }
}[keyof ComputerUsePushes]

export interface ComputerUsePushes {
  /** Whether the task is acting right now or waits for the user, and whether Escape would stop it. */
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
      /** Why the model's vendor doesn't answer yet, if that is so. */
      waitsFor: string | null
    },
  ) => void
  'cu:taskEnded': (end: CuTaskEnded) => void
}
