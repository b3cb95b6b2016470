/** One step of start-up as shown to the user. */
export interface BootCheck {
  readonly name: string
  readonly label: string
  readonly ok: boolean
  readonly detail: string
  /** Milliseconds since the process has started. */
  readonly atMs: number
}

export interface BootState {
  readonly checks: readonly BootCheck[]
  readonly done: boolean
  /** 0 as long as `done` is false. */
  readonly totalMs: number
  readonly cascadeEnabled: boolean
}

export interface BootRequests {
  'boot:getState': () => BootState
  'boot:setCascadeEnabled': (enabled: boolean) => boolean
}

export interface BootPushes {
  'boot:check': (check: BootCheck) => void
  'boot:done': (end: { totalMs: number }) => void
}
