/** A capability compiled into steps on the main window's controls. */
export interface Flow {
  readonly id: string
  readonly steps: readonly FlowStep[]
  /** The text of the screen on which the flow ends is wanted. */
  readonly read?: true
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
  readonly status: 'done' | 'error' | 'handoff' | 'not-found-timeout'
  readonly readStateAfter: unknown
  readonly note?: string
  readonly tookMs: number
}

export interface FlowRun {
  readonly flowId: string
  /** One for each step attempted. */
  readonly steps: readonly FlowStepResult[]
  readonly status: 'completed' | 'failed' | 'handoff'
  readonly stoppedAt?: string
  readonly surfaceText?: string
}

export interface PlayerRequests {
  'player:checkpoint': (at: {
    runId: string
    label: string
  }) => { ok: true; file: string } | { ok: false; error?: string }
}

export interface PlayerReports {
  'player:done': (end: { runId: string; run: FlowRun }) => void
}

export interface PlayerPushes {
  /** Comes again until the page has reported its start. */
  'player:run': (run: { flow: Flow; runId: string }) => void
  /** Nobody waits for the run any more: nothing further may be pressed. */
  'player:stop': (runId: string) => void
}
