import type { AgentProfile, AgentRole, AIPermissions } from '../../../contract/index.ts'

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

/** Permissions as they were stored. What is missing or has the wrong type is taken from the defaults. */
export const normalizeAIPerms = (raw: unknown): AIPermissions => filledIn(raw, defaultAIPerms())

export const normalizeRole = (raw: unknown): AgentRole => filledIn(raw, defaultRole())

export function normalizeProfile(raw: unknown): AgentProfile {
  const texts = Object.entries(Object(raw)).filter(([, value]) => typeof value === 'string')
  return { ...Object.fromEntries(texts), ...filledIn(raw, defaultProfile()) }
}

/** The defaults, with the given values in place of those that have the same type. Lists hold texts. */
function filledIn<Fields extends object>(raw: unknown, defaults: Fields): Fields {
  const given: Partial<Record<string, unknown>> = Object(raw)
  const fields = Object.entries(defaults).map(([name, standard]) => {
    const value = given[name]
    if (typeof value !== typeof standard || Array.isArray(value) !== Array.isArray(standard)) {
      return [name, standard]
    }
    return [name, Array.isArray(value) ? value.filter(entry => typeof entry === 'string') : value]
  })
  return Object.fromEntries(fields)
}
