import type { OkResult } from './results.ts'
import type { ShortText } from './texts.ts'
import { RUN_CANCELLED } from './workflows.ts'

/** What a notification is about. A click on it sends the same fields back. */
export interface NotificationTarget {
  readonly workflowId?: string
  readonly runId?: string
  readonly taskId?: string
}

export interface NotificationRequest extends NotificationTarget {
  readonly title: ShortText
  readonly body: string
}

/** The titles of events, by their type. */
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

/**
 * The title of an event for people. Two kinds are stored under another type: connected services as providers, and
 * cancelled runs as failed ones.
 */
export function eventTitle({ type, payload }: Pick<AppEvent, 'type' | 'payload'>): string {
  if (type === 'ProviderAdded' && payload.platform) return 'Service connected'
  return isCancelledRun({ type, payload }) ? 'Workflow cancelled' : (EVENT_TITLES[type] ?? type)
}

/**
 * Whether an event is about a run that its user has cancelled. The stored text can go on with what the run had sent by
 * then.
 */
export const isCancelledRun = ({ type, payload }: Pick<AppEvent, 'type' | 'payload'>): boolean =>
  type === 'runFailed' && String(payload.error).startsWith(RUN_CANCELLED)

/** One entry of the application's event log. */
export interface AppEvent {
  readonly id: string
  readonly workspaceId: string
  readonly type: AppEventType
  readonly payload: Readonly<Record<string, unknown>>
  readonly timestamp: string
  /** What the event's task is to do, as long as that task exists. */
  readonly request?: string
  /** The agent who does it, or whom it is about. */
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

  /** With a query, only events that contain every word of it. */
  'event:list': (workspaceId: string, limit?: number, query?: ShortText) => AppEvent[]
  'event:clear': (workspaceId: string) => true
}

export interface AppPushes {
  'app:notifClicked': (target: NotificationTarget) => void
  /** The system couldn't show this notification, so the window has to. */
  'app:notifFailed': (notification: NotificationRequest) => void
}
