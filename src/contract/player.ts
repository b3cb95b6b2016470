import type { LongText } from './texts.ts'
/** A capability compiled into steps on the main window's controls. */
export interface Flow {
  readonly id: string
  readonly steps: readonly FlowStep[]
  /** Set if the text of the screen is wanted on which the flow ends. */
  readonly read?: true
  /** Set if the last step starts something. The run ends once that was accepted, and doesn't wait for its end. */
  readonly starts?: true
  /** The project of what it begins; null for none. If absent, that is the active one. */
  readonly projectId?: string | null
}

export interface FlowStep {
  readonly controlId: string
  readonly input?: unknown
  readonly checkpoint?: string
  /** Set if the user has to do this step. */
  readonly handoff?: true
  readonly note?: string
}

export interface FlowStepResult {
  readonly controlId: string
  /** How the step has ended. If it was stopped it may have had an effect all the same, and a note then says so. */
  readonly status: 'done' | 'error' | 'handoff' | 'not-found-timeout' | 'stopped'
  readonly readStateAfter: unknown
  /** The agents whose work the control shows. */
  readonly workOf?: string
  readonly note?: string
  /** Set if something was started that is still being prepared. If that fails, the page reports it later. */
  readonly isHandedOver?: true
  readonly tookMs: number
}

export interface FlowRun {
  readonly flowId: string
  /** A result for each step that was begun. */
  readonly steps: readonly FlowStepResult[]
  readonly status: 'completed' | 'failed' | 'handoff' | 'stopped'
  readonly stoppedAt?: string
  readonly surfaceText?: LongText
}

export interface PlayerRequests {
  'player:checkpoint': (at: {
    runId: string
    label: string
  }) => { ok: true; file: string } | { ok: false; error?: string }
}

export interface PlayerReports {
  'player:done': (end: { runId: string; run: FlowRun }) => void
  /** Something that a run had started, and that was still being prepared at its end, has begun. */
  'player:begun': (end: { runId: string }) => void
  /** Something that a run had started couldn't begin after all. */
  'player:unbegun': (end: { runId: string; reason: string }) => void
}

export interface PlayerPushes {
  /** Plays a flow. This is repeated until the page has reported that it has begun. */
  'player:run': (run: { flow: Flow; runId: string }) => void
  /** Stops a flow. Nothing more may be pressed, and the page reports what was done until then. */
  'player:stop': (runId: string) => void
}
