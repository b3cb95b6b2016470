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
  /** Shows how much is waiting for the user in this view, unless there is nothing. */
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

/**
 * The views in the order of the navigation. Only one is on the page at a time, and its state is lost when another is
 * shown.
 */
export const views: Readonly<Record<ViewName, View>> = all

export const viewNames = Object.keys(views) as ViewName[]
