import type { ComponentType } from 'react'
import { ActivityTab } from './activity/ActivityTab.tsx'
import { AgentsTab } from './agents/AgentsTab.tsx'
import { BackupTab } from './backup/BackupTab.tsx'
import { ConnectionsTab } from './connections/ConnectionsTab.tsx'
import { ControlTab } from './control/ControlTab.tsx'
import { GovernanceTab } from './governance/GovernanceTab.tsx'
import { MemoryTab } from './memory/MemoryTab.tsx'
import { ProfileTab } from './profile/ProfileTab.tsx'
import { ProvidersTab } from './providers/ProvidersTab.tsx'
import { SecurityTab } from './security/SecurityTab.tsx'
import { SkillsTab } from './skills/SkillsTab.tsx'
import { SoundTab } from './sound/SoundTab.tsx'
import { SystemAgentsTab } from './systemAgents/SystemAgentsTab.tsx'
import { WorkspaceTab } from './workspace/WorkspaceTab.tsx'

interface SettingsTab {
  readonly id: string
  readonly label: string
  /** The control's id, if it isn't "settings." and the tab's id. */
  readonly regId?: string
  /** The tab's content. Its state begins anew each time that the tab is chosen, except for what `useKept` stores. */
  readonly body: ComponentType
}

/** The tabs of the settings, in the order of the bar. */
export const tabs: readonly SettingsTab[] = [
  { id: 'providers', label: 'Providers', body: ProvidersTab },
  { id: 'agents', label: 'Agents', regId: 'settings.tab.agents', body: AgentsTab },
  { id: 'skills', label: 'Skills', body: SkillsTab },
  { id: 'connections', label: 'Connections', body: ConnectionsTab },
  { id: 'memory', label: 'Memory', body: MemoryTab },
  { id: 'security', label: 'Security', body: SecurityTab },
  { id: 'sound', label: 'Sound', body: SoundTab },
  { id: 'backup', label: 'Backup', body: BackupTab },
  { id: 'governance', label: 'Governance', body: GovernanceTab },
  { id: 'system-agents', label: 'System Agents', body: SystemAgentsTab },
  { id: 'control', label: 'Control', body: ControlTab },
  { id: 'workspace', label: 'Workspace', body: WorkspaceTab },
  { id: 'activity', label: 'Activity', body: ActivityTab },
  { id: 'profile', label: 'Profile', body: ProfileTab },
]
