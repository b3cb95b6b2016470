/** A rectangle on the desktop, which spans all displays. */
export interface ScreenRect {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

/**
 * `CuAim` uses this type for points of a picture, so a point doesn't say by itself in which
 * coordinates it counts.
 */
export interface ScreenPoint {
  readonly x: number
  readonly y: number
}

export interface DisplayInfo {
  readonly id: number
  readonly bounds: ScreenRect
  /**
   * Physical pixels for each logical one: with 2, a length of 100 covers 200 pixels.
   */
  readonly scaleFactor: number
  readonly primary: boolean
}

/**
 * The two permissions have different forms: compare `screenRecording` with "granted", as a word of
 * refusal is truthy, too.
 */
export interface ControlPermissions {
  readonly accessibility: boolean
  /** The system's own word for the state; "granted" if the screen may be recorded. */
  readonly screenRecording: string
  /** The name under which the system's settings list this application. */
  readonly listedName: string
}

/** An application with windows that can be controlled. */
export interface ControlTarget {
  readonly appId: string
  readonly name: string
  readonly pid: number
  readonly windows: readonly {
    readonly title: string
    readonly bounds: ScreenRect
    readonly isOnscreen: boolean
  }[]
}

export interface FrontmostApp {
  readonly appId: string
  readonly appName: string
}

export interface KeyWindowInfo {
  readonly appId: string
  readonly title: string
}

/**
 * Test `supported` first: only the second form has the other fields, and `value` may be an empty
 * string there.
 */
export type FocusedElement =
  | { readonly supported: false }
  | { readonly supported: true; readonly role: string; readonly settable: boolean; readonly value: string }

/**
 * All fields are there even if `supported` is false, so `modal: false` means that no dialog is
 * open only together with `supported: true`.
 */
export interface ModalState {
  readonly supported: boolean
  readonly modal: boolean
  readonly detail: string
}

/**
 * After "requires_approval", the same request has to be sent again with 'control:approve', next to
 * the `auditId`. The outcome doesn't contain the request, so the caller must keep it.
 */
export interface ControlRequest {
  readonly actionType: string
  /** The application whose permission is checked for the action. */
  readonly target: string
  readonly agentId: string
  readonly workspaceId: string
  readonly params: Readonly<Record<string, unknown>>
}

/**
 * Narrow by `outcome`. Each form has an `auditId`, so a blocked action has one as well; with
 * "requires_approval", it is what 'control:approve' and 'control:decline' take.
 */
export type ControlOutcome =
  | { readonly outcome: 'executed'; readonly data: unknown; readonly auditId: string }
  | {
      readonly outcome: 'requires_approval'
      readonly verbatimAction: string
      readonly explanation: string
      readonly auditId: string
    }
  | { readonly outcome: 'blocked'; readonly reason: string; readonly auditId: string }

/** The fields are named as in the table. */
export interface ControlAuditRow {
  readonly id: string
  readonly agent_id: string
  readonly workspace_id: string
  readonly target: string
  readonly action_type: string
  /**
   * Text here, but an object in `ControlRequest`, so it can't be passed back as `params` without
   * being parsed.
   */
  readonly params: string
  readonly outcome: string
  /**
   * A number and not a boolean: null and 0 are different answers, which a plain truth test would
   * merge.
   */
  readonly approved_by_user: number | null
  readonly result: string | null
  readonly created_at: string
  readonly measured_frontmost: string | null
  readonly measured_key_window: string | null
  readonly verify_outcome: string | null
  readonly verify_latency_ms: number | null
}

/** A saved picture, or why there is none. */
export type Capture =
  | { readonly screenshotPath: string; readonly screenshotBase64?: string }
  | { readonly screenshotPath: null; readonly description: string }

/** A tab as the browser lists it. There can be further fields. */
export interface BrowserTab {
  readonly id: string
  /**
   * The DevTools list also has targets that aren't pages, such as service workers, so filter by
   * this before counting on a page.
   */
  readonly type: string
  readonly url: string
  readonly webSocketDebuggerUrl?: string
}

export interface TabElement {
  readonly selector: string
  readonly text: string
  readonly role: string
  /** Absent if the element takes no room on the page. */
  readonly bounds?: ScreenRect
}

export interface TabPerception {
  readonly screenshotPath: string | null
  readonly screenshotBase64?: string
  /** Only there if a selector was given. */
  readonly elements?: readonly TabElement[]
}

/**
 * This isn't a union: an unreachable browser also needs a `tabCount` and `tabs`, so an empty list
 * alone doesn't say why it is empty.
 */
export interface BrowserStatus {
  readonly reachable: boolean
  readonly hostname: string | null
  readonly tabCount: number
  readonly tabs: readonly BrowserTab[]
}

/** A step can have any fields. These two are added when it is done. */
export interface ControlStep {
  /**
   * Because of this signature, a misspelt field name still compiles and reads as `unknown`.
   */
  readonly [field: string]: unknown
  readonly outcome?: unknown
  readonly completedAt?: string
}

/**
 * Requests that change a task answer with a task or null, so callers must handle null and replace
 * their own copy, whose fields are readonly. Steps may be left out of 'control:taskCreate', but
 * 'control:taskStart' requires them.
 */
export interface ControlTask {
  readonly id: string
  readonly workspaceId: string
  readonly agentId: string
  readonly status: 'planning' | 'running' | 'paused' | 'done' | 'aborted'
  readonly plan: string
  readonly steps: readonly ControlStep[]
  /**
   * Nothing ties this number to the length of `steps`, which may be empty, so check it before
   * using it as an index.
   */
  readonly currentStep: number
  readonly error: string | null
  readonly createdAt: string
  readonly updatedAt: string
}

export interface ControlConfig {
  readonly recordingMode: 'off' | 'screenshots' | 'video'
  readonly retentionDays: number
}

export interface RecordingSession {
  readonly sessionId: string
  readonly startedAt: string
  /** Absent while the session is under way. */
  readonly endedAt?: string
  readonly screenshots: readonly string[]
}

/** One pointer movement of a test series. */
export interface DispatchSample {
  readonly displayId: number
  readonly requested: ScreenPoint
  readonly observed: ScreenPoint | null
  /**
   * Null isn't 0: without an observed point there is no distance, whereas 0 means that the pointer
   * arrived exactly.
   */
  readonly deltaPx: number | null
}

/** Where the pointer was after a movement to one point: right away, and two more times after a pause. */
export interface SettleSample {
  readonly displayId: number
  readonly requested: ScreenPoint
  readonly immediateObserved: ScreenPoint | null
  readonly settledRead1: ScreenPoint | null
  readonly settledRead2: ScreenPoint | null
  readonly deltaImmediate: number | null
  readonly deltaSettled: number | null
  /**
   * Never null, although both settled reads can be, so check these before taking agreement for a
   * known position.
   */
  readonly readsAgree: boolean
}

export interface ControlRequests {
  'control:diag:permissions': () => ControlPermissions
  'control:diag:displays': () => DisplayInfo[]
  'control:diag:targets': () => ControlTarget[]
  'control:diag:readState': (delayMs?: number) => {
    measuredAt: string
    /**
     * This and `keyWindow` can each be null without the other, so compare their `appId` only if
     * both are there.
     */
    frontmost: FrontmostApp | null
    keyWindow: KeyWindowInfo | null
    focusedElement: FocusedElement
  }
  'control:diag:focusedValue': (delayMs?: number) => {
    measuredAt: string
    frontmost: FrontmostApp | null
    focusedElement: FocusedElement
  }
  'control:diag:modal': (appId: string) => ModalState & { measuredAt: string; appId: string }
  'control:diag:inputDispatch': () => { measuredAt: string; results: DispatchSample[] }
  'control:diag:inputProbe': () => {
    measuredAt: string
    settleMs: number
    cgTopology: unknown
    displays: DisplayInfo[]
    samples: SettleSample[]
  }
  'control:execute': (req: ControlRequest, port?: number) => ControlOutcome
  'control:approve': (req: ControlRequest, auditId: string, port?: number) => ControlOutcome
  'control:decline': (auditId: string) => { success: true }
  'control:audit': (workspaceId: string, limit?: number) => ControlAuditRow[]
  'control:captureDesktop': (region?: ScreenRect) => Capture
  'control:captureTab': (port?: number) => Capture
  'control:queryDOM': (
    selector: string,
    port?: number,
    limit?: number,
  ) => { tab: BrowserTab | null; elements: TabElement[] }
  'control:perceive': (selector?: string, port?: number) => TabPerception
  'control:cdpStatus': (port?: number) => BrowserStatus
  'control:taskCreate': (
    workspaceId: string,
    agentId: string,
    plan: string,
    steps?: readonly ControlStep[],
  ) => ControlTask
  'control:taskGet': (id: string) => ControlTask | null
  'control:taskList': (workspaceId: string, limit?: number) => ControlTask[]
  'control:taskStart': (id: string, steps: readonly ControlStep[]) => ControlTask | null
  'control:taskAdvance': (id: string, stepOutcome: unknown) => ControlTask | null
  'control:taskPause': (id: string) => ControlTask | null
  'control:taskResume': (id: string) => ControlTask | null
  'control:taskAbort': (id: string, reason?: string) => ControlTask | null
  'control:taskComplete': (id: string) => ControlTask | null
  'control:getConfig': () => ControlConfig
  'control:setConfig': (patch: Partial<ControlConfig>) => ControlConfig
  'control:recordingList': () => RecordingSession[]
  'control:recordingGet': (sessionId: string) => RecordingSession | null
  'control:recordingPurge': () => { success: true }
  'control:recordingDelete': (sessionIds: readonly string[]) => { success: true }
  'control:pushApproval': (item: unknown) => { success: true }
}

/**
 * 'control:taskHalted' has only an id and a reason, and "halted" is no status of `ControlTask`, so
 * ask 'control:taskGet' for the state.
 */
export interface ControlPushes {
  'control:approvalNeeded': (item: unknown) => void
  'control:taskHalted': (halt: { taskId: string; reason: string }) => void
}
