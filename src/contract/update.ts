import type { OkResult } from './results.ts'

export interface UpdateAvailableInfo {
  readonly version: string
  readonly sizeBytes: number | null
  readonly sizeLabel: string
}

export interface UpdateRequests {
  'update:download': () => OkResult
  'update:check': () => OkResult
  /** Why nothing looks for updates here, as a sentence; null where something does. Asking this looks for none. */
  'update:whyNone': () => string | null
  'update:getAutoUpdate': () => boolean
  'update:setAutoUpdate': (enabled: boolean) => void
}

export interface UpdateReports {
  'update:restartNow': () => void
}

export interface UpdatePushes {
  'update:ready': (update: { version: string }) => void
  'update:available': (update: UpdateAvailableInfo) => void
}
