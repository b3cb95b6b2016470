import type { OkResult } from './results.ts'
import type { ShortText } from './texts.ts'
import { RUN_CANCELLED } from './workflows.ts'

/** What a notification is about; the same fields come back when it is clicked. */
export interface NotificationTarget {
  readonly workflowId?: string
  readonly runId?: string
  readonly taskId?: string
}

export interface NotificationRequest extends NotificationTarget {
  readonly title: ShortText
  readonly body: string
}

/** What has happened, as users read it, by the event's type. */
const EVENT_TITLES = {
  TaskQueued: 'Task queued',
  TaskStarted: 'Task started',
  TaskCompleted: 'Task done',
  TaskFailed: 'Task failed',
  TaskCancelled: 'Task cancelled',
  AgentSpawned: 'Agent added',
  AgentUpdated: 'Agent changed',
  AgentDeleted: 'Agent deleted',
  MemorySet: 'Memory kept',
  MemoryDeleted: 'Memory deleted',
  ProviderAdded: 'Provider added',
  ProviderRemoved: 'Provider removed',
  runCompleted: 'Workflow done',
  runIncomplete: 'Workflow done in part',
  runFailed: 'Workflow failed',
  workflowStopped: 'Workflow stopped',
  ArtifactsMoved: 'Results without a task set aside',
} as const

export type AppEventType = keyof typeof EVENT_TITLES

/** What a person calls it. Connected services are stored as providers, and what the user cancels as failed. */
export function eventTitle({ type, payload }: Pick<AppEvent, 'type' | 'payload'>): string {
  if (type === 'ProviderAdded' && payload.platform) return 'Service connected'
  return isCancelledRun({ type, payload }) ? 'Workflow cancelled' : (EVENT_TITLES[type] ?? type)
}

/** What it had sent by then can stand behind it. */
export const isCancelledRun = ({ type, payload }: Pick<AppEvent, 'type' | 'payload'>): boolean =>
  type === 'runFailed' && String(payload.error).startsWith(RUN_CANCELLED)

/** One entry of the application's event log. */
export interface AppEvent {
  readonly id: string
  readonly workspaceId: string
  readonly type: AppEventType
  readonly payload: Readonly<Record<string, unknown>>
  readonly timestamp: string
  /** What its task is to do, while there is one. */
  readonly request?: string
  /** Who does it, or whom it is about. */
  readonly agentId?: string
}

export interface AppRequests {
  'app:sendNotification': (notification: NotificationRequest) => {
    ok: true
    badgeCount: number
  }
  'app:setBadgeCount': (count: number) => { ok: true }
  'app:restart': () => OkResult
  'app:quit': () => void

  'prefs:getAppPref': (key: ShortText) => string | null
  'prefs:setAppPref': (key: ShortText, value: string) => void

  /** With a query, the events that say every word of it. */
  'event:list': (workspaceId: string, limit?: number, query?: ShortText) => AppEvent[]
  'event:clear': (workspaceId: string) => true
}

export interface AppPushes {
  'app:notifClicked': (target: NotificationTarget) => void
  /** The system has shown nothing, so the window has to. */
  'app:notifFailed': (notification: NotificationRequest) => void
}
