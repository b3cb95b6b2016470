import type { ShortText } from './texts.ts'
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

export type AppEventType =
  | 'TaskQueued'
  | 'TaskStarted'
  | 'TaskCompleted'
  | 'TaskFailed'
  | 'TaskCancelled'
  | 'AgentSpawned'
  | 'AgentUpdated'
  | 'AgentDeleted'
  | 'MemorySet'
  | 'MemoryDeleted'
  | 'ProviderAdded'
  | 'ProviderRemoved'
  | 'ArtifactsMoved'

/** One entry of the application's event log. */
export interface AppEvent {
  readonly id: string
  readonly workspaceId: string
  readonly type: AppEventType
  readonly payload: Readonly<Record<string, unknown>>
  readonly timestamp: string
}

export interface AppRequests {
  'app:sendNotification': (notification: NotificationRequest) => {
    ok: true
    badgeCount: number
  }
  'app:setBadgeCount': (count: number) => { ok: true }

  'prefs:getAppPref': (key: ShortText) => string | null
  'prefs:setAppPref': (key: ShortText, value: string) => void

  'event:list': (workspaceId: string, limit?: number) => AppEvent[]
  'event:clear': (workspaceId: string) => true
}

export interface AppPushes {
  'app:notifClicked': (target: NotificationTarget) => void
}
