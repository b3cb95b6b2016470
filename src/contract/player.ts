import type { LongText } from './texts.ts'
/** A capability compiled into steps on the main window's controls. */
export interface Flow {
  readonly id: string
  readonly steps: readonly FlowStep[]
  /** The text of the screen on which the flow ends is wanted. */
  readonly read?: true
  /** Its last step starts something, and isn't waited for once that is taken. */
  readonly starts?: true
}

export interface FlowStep {
  readonly controlId: string
  readonly input?: unknown
  readonly checkpoint?: string
  /** The step is left to the user. */
  readonly handoff?: true
  readonly note?: string
}

export interface FlowStepResult {
  readonly controlId: string
  /** One that was stopped had not begun, or was under way and may still take effect: then a note says so. */
  readonly status: 'done' | 'error' | 'handoff' | 'not-found-timeout' | 'stopped'
  readonly readStateAfter: unknown
  readonly note?: string
  /** What it has started is still being prepared. If that fails, the page says so later. */
  readonly isHandedOver?: true
  readonly tookMs: number
}

export interface FlowRun {
  readonly flowId: string
  /** One for each step attempted. */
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
  /** What a run had handed over couldn't begin. */
  'player:unbegun': (end: { runId: string; reason: string }) => void
}

export interface PlayerPushes {
  /** Comes again until the page has reported its start. */
  'player:run': (run: { flow: Flow; runId: string }) => void
  /** Nothing further may be pressed. What was done by then is reported as ever. */
  'player:stop': (runId: string) => void
}
