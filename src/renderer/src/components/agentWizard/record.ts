import type { Agent, AgentPatch, AppPermission, WebPlatformPermission } from '../../../../contract/index.ts'

/** The agent as the wizard edits it. Nothing is stored before the user presses Save in the last step. */
export interface AgentWizardState {
  readonly icon: string
  readonly color: string
  readonly name: string
  /** The agent's picture as a data address; empty if there is none. */
  readonly avatarUrl: string
  readonly jobTitle: string
  readonly department: string
  readonly primaryResponsibility: string
  /** Separated by commas. */
  readonly expertiseTags: string
  readonly tone: string
  readonly outputFormat: string
  readonly workStyle: string
  readonly systemPromptOverride: string
  readonly allowedTools: readonly string[]
  readonly allowedProviderIds: readonly string[]
  readonly maxTokensPerTask: number
  readonly appPermissions: readonly AppPermission[]
  readonly webPlatformPermissions: readonly WebPlatformPermission[]
}

type Patch = Partial<AgentWizardState>

/** Changes the record. A change that depends on the latest state is given as a function. */
export type Change = (patch: Patch | ((last: AgentWizardState) => Patch)) => void

export const DEFAULT_WIZARD: AgentWizardState = {
  icon: '🤖',
  color: '#6366f1',
  name: '',
  avatarUrl: '',
  jobTitle: '',
  department: 'intelligence',
  primaryResponsibility: '',
  expertiseTags: '',
  tone: 'professional',
  outputFormat: 'structured',
  workStyle: '',
  systemPromptOverride: '',
  allowedTools: [],
  allowedProviderIds: [],
  maxTokensPerTask: 2000,
  appPermissions: [],
  webPlatformPermissions: [],
}

export const agentToWizard = ({ role, profile, aiPermissions, ...agent }: Agent): AgentWizardState => ({
  icon: agent.icon,
  color: agent.color,
  name: agent.name,
  avatarUrl: profile.avatarUrl ?? '',
  jobTitle: role.jobTitle,
  department: role.department,
  primaryResponsibility: role.primaryResponsibility,
  expertiseTags: role.expertiseTags.join(', '),
  tone: profile.tone,
  outputFormat: profile.outputFormat,
  workStyle: profile.workStyle,
  systemPromptOverride: profile.systemPromptOverride ?? '',
  ...aiPermissions,
  appPermissions: agent.appPermissions,
  webPlatformPermissions: agent.webPlatformPermissions ?? [],
})

/** The record as it is stored. If the prompt is empty, one is written from role and profile. */
export function wizardToAgent(state: AgentWizardState) {
  const override = state.systemPromptOverride.trim()
  return {
    name: state.name.trim(),
    icon: state.icon,
    color: state.color,
    role: {
      jobTitle: state.jobTitle.trim(),
      department: state.department,
      primaryResponsibility: state.primaryResponsibility.trim(),
      expertiseTags: state.expertiseTags
        .split(',')
        .map(tag => tag.trim())
        .filter(Boolean),
    },
    profile: {
      tone: state.tone,
      outputFormat: state.outputFormat,
      workStyle: state.workStyle.trim(),
      ...(override && { systemPromptOverride: override }),
      ...(state.avatarUrl && { avatarUrl: state.avatarUrl }),
    },
    aiPermissions: {
      allowedTools: state.allowedTools,
      allowedProviderIds: state.allowedProviderIds,
      maxTokensPerTask: state.maxTokensPerTask,
    },
    appPermissions: state.appPermissions,
    webPlatformPermissions: state.webPlatformPermissions,
    systemPrompt: '',
  } satisfies AgentPatch
}

/**
 * Whether two states are the same, so that nothing would be lost. Applications to which the agent has no access make no
 * difference.
 */
export function isSameRecord(a: AgentWizardState, b: AgentWizardState): boolean {
  const told = ({ appPermissions, ...rest }: AgentWizardState) =>
    JSON.stringify([rest, appPermissions.filter(({ accessLevel }) => accessLevel !== 'none')])
  return told(a) === told(b)
}

/** Says what is missing in the steps up to this one. */
export function missingUpTo(step: number, { name, jobTitle }: AgentWizardState): string | null {
  if (!name.trim()) return 'Agent name is required'
  if (step >= 2 && !jobTitle.trim()) return 'Job title is required'
  return null
}
