import type { ComponentType } from 'react'
import type { IconName } from '../../../shared/icons.tsx'
import { ApprovalsView } from './approvals/ApprovalsView.tsx'
import { PendingBadge } from './approvals/PendingBadge.tsx'
import { DashboardView } from './dashboard/DashboardView.tsx'
import { EventsView } from './events/EventsView.tsx'
import { MemoryView } from './memory/MemoryView.tsx'
import { TeachView } from './teach/TeachView.tsx'
import { TelemetryView } from './telemetry/TelemetryView.tsx'
import { WorkflowsPanel } from './workflows/WorkflowsPanel.tsx'
import { WorkspaceView } from './workspace/WorkspaceView.tsx'

interface View {
  readonly label: string
  readonly icon: IconName
  readonly component: ComponentType
  /** How much there waits for the user; draws nothing while there is nothing. */
  readonly badge?: ComponentType
}

const all = {
  telemetry: { label: 'Telemetry', icon: 'pulse', component: TelemetryView },
  memory: { label: 'Memory', icon: 'layers', component: MemoryView },
  workspace: { label: 'Workspace', icon: 'folder', component: WorkspaceView },
  dashboard: { label: 'Dashboard', icon: 'gauge', component: DashboardView },
  workflows: { label: 'Workflows', icon: 'branches', component: WorkflowsPanel },
  events: { label: 'Events', icon: 'events', component: EventsView },
  approvals: { label: 'Approvals', icon: 'approvals', component: ApprovalsView, badge: PendingBadge },
  teach: { label: 'Teach', icon: 'cap', component: TeachView },
} satisfies Record<string, View>

export type ViewName = keyof typeof all

/** The views in the order of the navigation. One is mounted at a time, and leaves with all its state. */
export const views: Readonly<Record<ViewName, View>> = all

export const viewNames = Object.keys(views) as ViewName[]
