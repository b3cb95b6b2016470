import type { CapabilityDescriptor } from '../types.ts'
import { press } from './parts.ts'

/** Views without a family of their own, and Meeting Mode. */
export const VIEW_ROWS: readonly CapabilityDescriptor[] = [
  {
    id: 'events.view',
    title: 'View events',
    description: 'Opens the events view and reads what happened in the workspace.',
    gate: 'none',
    read: true,
    params: [],
    steps: [press('app.play-click-3.events', 'events')],
  },
  {
    id: 'approvals.view',
    title: 'View pending approvals',
    description: "Opens the Approvals view and reads what waits for the user's decision.",
    gate: 'none',
    read: true,
    params: [],
    steps: [press('app.play-click-3.approvals', 'approvals')],
  },
  {
    id: 'dashboard.view',
    title: 'View the dashboard',
    description: 'Opens the dashboard and reads its figures.',
    gate: 'none',
    read: true,
    params: [],
    steps: [press('app.play-click-3.dashboard', 'dashboard')],
  },
  {
    id: 'meeting.start',
    title: 'Propose starting Meeting Mode',
    description:
      "Only proposes Meeting Mode. Once the user has approved the proposal, it opens the start dialog, where the user must still confirm the consent terms; Meeting Mode doesn't run before that.",
    gate: 'propose',
    effect: 'shows',
    params: [],
    steps: [
      press(
        'chief.meeting-start',
        'dialog-open',
        'opens the consent dialog — the human confirms the terms there; this flow never clicks the confirm button',
      ),
    ],
  },
]
