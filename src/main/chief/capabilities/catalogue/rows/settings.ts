// biome-ignore-all lint/suspicious/noTemplateCurlyInString: a call fills the placeholders in
import type { CapabilityDescriptor } from '../types.ts'
import { param, press } from './parts.ts'

/** Governance, anomaly flags, the activity log and the user's profile: further tabs of the settings drawer. */
export const SETTINGS_ROWS: readonly CapabilityDescriptor[] = [
  {
    id: 'governance.view',
    title: 'View governance',
    description: 'Opens Settings → Governance and reads the rules, policies and switches there.',
    gate: 'none',
    read: true,
    params: [],
    steps: [press('app.openSettings', 'settings-open'), press('settings.governance', 'governance')],
  },
  {
    id: 'anomaly.resolve',
    title: 'Resolve an anomaly flag',
    description: 'Opens the anomaly flags in Settings → Memory and marks one of them as resolved.',
    gate: 'none',
    params: [param('flag', 'flagRef', 'the flag, by its id or a part of its text')],
    steps: [
      press('app.openSettings', 'settings'),
      press('settings.memory', 'memory'),
      press('settings.resolve.${flag}', 'resolved'),
    ],
  },
  {
    id: 'activity.view',
    title: 'View the activity log',
    description: 'Opens Settings → Activity and reads what was done lately.',
    gate: 'none',
    read: true,
    params: [],
    steps: [press('app.openSettings', 'settings-open'), press('settings.activity', 'activity')],
  },
  {
    id: 'profile.view',
    title: 'View the user profile',
    description: 'Opens Settings → Profile and reads what is recorded about the user.',
    gate: 'none',
    read: true,
    params: [],
    steps: [press('app.openSettings', 'settings-open'), press('settings.profile', 'profile')],
  },
]
