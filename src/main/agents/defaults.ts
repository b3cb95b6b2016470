import type { AgentProfile, AgentRole, AIPermissions } from '../../contract/index.ts'

export const defaultRole = (): AgentRole => ({
  jobTitle: 'General Assistant',
  department: 'operations',
  primaryResponsibility: 'Complete tasks efficiently.',
  expertiseTags: [],
})

export const defaultProfile = (): AgentProfile => ({
  tone: 'professional',
  outputFormat: 'prose',
  workStyle: '',
})

export const defaultAIPerms = (): AIPermissions => ({
  allowedTools: [],
  allowedProviderIds: [],
  maxTokensPerTask: 1000,
})

/** Takes what is of the right kind and leaves out everything else. */
export function normalizeAIPerms(raw: unknown): AIPermissions {
  const given = (raw ?? {}) as Partial<AIPermissions>
  const { allowedTools, allowedProviderIds, maxTokensPerTask } = defaultAIPerms()
  return {
    allowedTools: Array.isArray(given.allowedTools) ? given.allowedTools : allowedTools,
    allowedProviderIds: Array.isArray(given.allowedProviderIds)
      ? given.allowedProviderIds
      : allowedProviderIds,
    maxTokensPerTask: typeof given.maxTokensPerTask === 'number' ? given.maxTokensPerTask : maxTokensPerTask,
  }
}
