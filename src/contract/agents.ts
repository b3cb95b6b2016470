import type { OkResult } from './results.ts'
import type { LongText, ShortText } from './texts.ts'

/** The departments to which an agent can belong. */
export const DEPARTMENTS: readonly string[] = [
  'intelligence',
  'creative',
  'engineering',
  'operations',
  'research',
  'communication',
  'finance',
  'custom',
]

export interface AgentRole {
  readonly jobTitle: ShortText
  readonly department: ShortText
  readonly primaryResponsibility: string
  readonly expertiseTags: readonly string[]
}

export interface AgentProfile {
  readonly tone: string
  readonly outputFormat: string
  readonly workStyle: string
  readonly systemPromptOverride?: string
  readonly avatarUrl?: LongText
}

/** How high the limit of an answer can be set. */
export const MOST_TOKENS = 8192

export interface AIPermissions {
  readonly allowedTools: readonly string[]
  readonly allowedProviderIds: readonly string[]
  readonly maxTokensPerTask: number
}

export type AccessLevel = 'none' | 'read' | 'partial' | 'full'

/** What an agent may do with one desktop application. */
export interface AppPermission {
  readonly appId: string
  readonly appName: ShortText
  readonly bundleId: string
  readonly appCategory: string
  readonly accessLevel: AccessLevel
  readonly requiresApproval: boolean
  readonly allowedActions: readonly string[]
}

/** How much access an agent has to a service. If it has none, there is no permission at all. */
export type WebAccessLevel = 'read' | 'write' | 'admin'

/** What an agent may do with one connected service. */
export interface WebPlatformPermission {
  readonly credentialId: string
  readonly platformId: string
  readonly platformName: ShortText
  readonly platformIcon: ShortText
  readonly category: ShortText
  readonly accessLevel: WebAccessLevel
  readonly requiresApproval: boolean
  readonly allowedActions: readonly string[]
}

/** How much models have been used. Not every vendor says that. */
export type TokenUse = Pick<AgentMeta, 'totalTokensUsed' | 'answersNotCounted'>

/** The preference with the use that belongs to no agent: that of deleted ones, and that from before there were any. */
export const USED_BY_OTHERS = 'tokens_used_by_others'

export interface AgentMeta {
  readonly tasksCompleted: number
  /** The tokens as the models' vendors have counted them. */
  readonly totalTokensUsed: number
  /** The answers for which a vendor didn't say how much they used. */
  readonly answersNotCounted?: number
  readonly lastActiveAt: string | null
  readonly createdAt: string
  readonly updatedAt: string
}

export interface Agent {
  readonly id: string
  readonly workspaceId: string
  readonly name: ShortText
  readonly icon: ShortText
  readonly color: ShortText
  readonly role: AgentRole
  readonly profile: AgentProfile
  readonly aiPermissions: AIPermissions
  readonly appPermissions: readonly AppPermission[]
  readonly webPlatformPermissions: readonly WebPlatformPermission[]
  readonly systemPrompt: string
  readonly status: string
  readonly meta: AgentMeta
  /** Empty for the workforce; "chief", "hr" or "memory_manager" for a system agent. */
  readonly privilegedRoles: readonly string[]
}

type AgentSettings = Pick<
  Agent,
  'role' | 'profile' | 'aiPermissions' | 'appPermissions' | 'webPlatformPermissions' | 'systemPrompt'
>

export type NewAgentInput = Pick<Agent, 'workspaceId' | 'name' | 'icon' | 'color'> & Partial<AgentSettings>

/** Changes to an agent. Absent fields keep their value; `role` and `profile` are replaced as a whole. */
export type AgentPatch = Partial<AgentSettings & Pick<Agent, 'name' | 'icon' | 'color' | 'status'>>

/** How much an agent may do without being asked. */
export type TrustMode = 'supervised' | 'semi' | 'autonomous'

export type TrustSuggestion =
  'promote_to_semi' | 'promote_to_autonomous' | 'demote_to_semi' | 'demote_to_supervised'

export interface AgentTrustStats {
  readonly trustMode: TrustMode
  readonly tasksCompleted: number
  readonly tasksApproved: number
  readonly tasksRevised: number
  readonly tasksRejected: number
  readonly tasksRejectedWrongIntent: number
  readonly tasksRejectedWorkflowSkip: number
  readonly tasksRejectedQuality: number
  /** In whole per cent. */
  readonly approvalRate: number
  readonly trustSuggestion: TrustSuggestion | null
  readonly trustSuggestedAt: string | null
}

export type TaskOutcome = 'approved' | 'revised' | 'rejected'
export type RejectionCategory = 'quality' | 'wrong_intent' | 'workflow_skip'

/** One agent's doubt about an entry that another agent wrote. */
export interface AnomalyFlag {
  readonly id: string
  readonly sourceAgentId: string
  readonly targetAgentId: string
  readonly flaggedEntry: string
  readonly reason: string
  readonly status: AnomalyFlagStatus
  readonly createdAt: string
}

// How failures begin that pages know by their words.
/** The agent has no file of this name. */
export const NO_SUCH_FILE = 'File not found'
/** The file was changed since it was opened. */
export const FILE_CHANGED = 'EXTERNAL_CHANGE'

export type AnomalyFlagStatus = 'open' | 'resolved'

export interface AgentRequests {
  'agent:create': (input: NewAgentInput) => { ok: true; agent: Agent }
  'agent:get': (id: string) => Agent | null
  'agent:list': (workspaceId: string) => Agent[]
  /** The name of the deleted agent for whom a request is meant, if there is one. `chosenId` is the user's choice. */
  'agent:findGone': (request: string, chosenId?: string) => string | null
  /** What each agent has done, without its picture and prompt. */
  'agent:listUse': (workspaceId: string) => Pick<Agent, 'id' | 'name' | 'meta'>[]
  'agent:update': (id: string, input: AgentPatch) => Agent | null
  'agent:delete': (id: string) => boolean
  'agent:updateStatus': (id: string, status: string) => true
  'agent:pickAvatar': () => string | null
  'agent:readAvatar': (filePath: string) => string | null
  'agents:getTrustStats': (agentId: string) => AgentTrustStats | null
  'agents:setTrustMode': (payload: { agentId: string; mode: TrustMode }) => OkResult
  'agents:recordOutcome': (payload: {
    agentId: string
    outcome: TaskOutcome
    rejectionCategory?: RejectionCategory
  }) => OkResult

  'agentFile:read': (requestingId: string, targetId: string, filename: ShortText) => string
  'agentFile:write': (requestingId: string, targetId: string, filename: ShortText, content: LongText) => void
  'agentFile:append': (requestingId: string, targetId: string, filename: ShortText, entry: LongText) => void
  'agentFile:list': (requestingId: string, targetId: string) => string[]
  'agentFile:delete': (requestingId: string, targetId: string, filename: ShortText) => void
  'agentFile:writeGlobalMemory': (requestingId: string, content: LongText) => void
  'agentFile:promoteKnowledge': (agentId: string, entry: LongText) => 'promoted' | 'needs_confirmation'
  'agentFile:adminRead': (agentId: string, filename: ShortText) => string
  'agentFile:adminWrite': (
    agentId: string,
    filename: ShortText,
    content: LongText,
    expectedBaseline?: LongText | null,
  ) => void
  'agentFile:adminList': (agentId: string) => string[]
  'agentFile:adminReadGlobal': () => string

  'anomalyFlag:list': (status?: AnomalyFlagStatus) => AnomalyFlag[]
  'anomalyFlag:resolve': (id: string) => void
  'anomalyFlag:insert': (
    sourceAgentId: string,
    targetAgentId: string,
    flaggedEntry: string,
    reason: string,
  ) => string

  'agentMemory:forceTick': () => void
}
