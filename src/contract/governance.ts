import type { ShortText } from './texts.ts'

/** The category for actions that no policy can leave to an agent. */
export const ALWAYS_ASKED = 'destructive_external'

export type ApprovalLevel = 'auto' | 'gate' | 'block'

export interface Policy {
  readonly id: string
  readonly workspaceId: string
  readonly title: ShortText
  readonly scope: PolicyScope
  readonly content: PolicyContent
  readonly pros: readonly string[]
  readonly cons: readonly string[]
  readonly safestPath: string
  readonly status: 'proposed' | 'ratified' | 'revoked'
  readonly proposedAt: string
  readonly ratifiedAt: string | null
  readonly revokedAt: string | null
  readonly proposedBy: string
  readonly createdAt: string
}

export interface PolicyScope {
  /** If absent, the policy counts for every connected service. */
  readonly platformId?: string
  readonly agentId?: string
  /** If empty, the policy counts for every category. */
  readonly actionCategories: readonly string[]
}

export interface PolicyContent {
  /** By agent id: the categories of actions that the agent may use. */
  readonly agentAccess: Readonly<Record<string, readonly string[]>>
  readonly approvalLevels: Readonly<Record<string, ApprovalLevel>>
  readonly provisioningPermissions: Readonly<Record<string, unknown>>
  readonly computerUseAllowlist?: readonly string[]
}

export type PolicyInput = Pick<
  Policy,
  'workspaceId' | 'title' | 'scope' | 'content' | 'pros' | 'cons' | 'safestPath' | 'proposedBy'
>

/** The fields are named as in the table. */
export interface PolicyAuditEntry {
  readonly id: string
  readonly policy_id: string
  readonly event_type: 'proposed' | 'ratified' | 'revoked' | 'amended'
  readonly actor: string
  readonly content: string
  /** The policy's content before it was changed, as JSON. */
  readonly policy_snapshot: string | null
  readonly created_at: string
}

export interface Finding {
  readonly id: string
  readonly workspaceId: string
  readonly producer: 'memory_manager' | 'hr' | 'system'
  readonly kind: string
  readonly title: string
  readonly contentStructured: Readonly<Record<string, unknown>>
  readonly contentMd: string
  readonly immutable: boolean
  readonly status: FindingStatus
  readonly surfacedAt: string | null
  readonly createdAt: string
}

export type FindingStatus = 'open' | 'acknowledged' | 'resolved'

/** The user's decisions on one kind of action, added up. */
export interface TrustPattern {
  readonly actionCategory: string
  /** What the latest question called it, if not by its category. */
  readonly called: string | null
  readonly platformId: string | null
  readonly approvedCount: number
  readonly rejectedCount: number
  readonly skippedCount: number
  readonly lastDecisionAt: string
  readonly promotable: boolean
}

export interface TrustEvidence {
  readonly id: string
  readonly workspaceId: string
  readonly actionCategory: string
  readonly platformId: string | null
  readonly capabilityId: string | null
  readonly agentId: string | null
  readonly decision: 'approved' | 'rejected' | 'skipped' | 'overridden'
  readonly context: Readonly<Record<string, unknown>>
  readonly createdAt: string
}

/** A lasting permission for one kind of action on the screen, in one application. */
export interface ClassGrant {
  readonly id: string
  readonly workspaceId: string
  readonly actionClass: string
  readonly targetApp: string
  readonly grantedAt: string
  readonly grantedTaskId: string | null
}

/** An action for which the user doesn't want to be asked again, in one account of a connected service. */
export interface SparedAction {
  readonly id: string
  readonly credentialId: string
  /** The service's id, such as `gmail`. */
  readonly platformId: string
  readonly action: ShortText
  /** The name of the service and the account, as users know it. */
  readonly account: ShortText
  /** Whether it counts in workflows as well, and not for tasks alone. */
  readonly inWorkflows: boolean
  readonly sparedAt: string
}

export interface GovernanceRequests {
  'governance:constitution': () => string
  'governance:policy:create': (input: PolicyInput) => Policy
  'governance:policy:ratify': (id: string) => Policy
  'governance:policy:revoke': (id: string, reason: string) => Policy
  'governance:policy:amend': (
    id: string,
    changes: Partial<Omit<PolicyContent, 'computerUseAllowlist'>>,
    note: string,
  ) => Policy
  'governance:policy:list': (workspaceId: string) => Policy[]
  'governance:policy:get': (id: string) => Policy | null
  'governance:policy:audit': (policyId: string) => PolicyAuditEntry[]
  'governance:policy:render': (id: string) => string | null
  'governance:dispatch:check': (
    workspaceId: string,
    category: ShortText,
    platformId?: string | null,
  ) => ApprovalLevel
  'governance:findings:list': (
    workspaceId: string,
    opts?: { kind?: string; status?: FindingStatus },
  ) => Finding[]
  'governance:findings:anomalies': (workspaceId: string) => Finding[]
  'governance:findings:acknowledge': (id: string) => void
  'governance:findings:resolve': (id: string) => void
  'governance:cuGrants:list': (workspaceId: string) => ClassGrant[]
  'governance:cuGrants:revoke': (id: string) => boolean
  'governance:spared:list': () => SparedAction[]
  /** The user is asked about this action again from now on. */
  'governance:spared:end': (id: string) => boolean
  'governance:trust:patterns': (workspaceId: string) => TrustPattern[]
  'governance:trust:evidenceForAgent': (agentId: string, limit?: number) => TrustEvidence[]
  'governance:trust:pattern': (
    workspaceId: string,
    category: ShortText,
    platformId?: string | null,
  ) => TrustPattern | null
  'governance:trust:declinePromotion': (workspaceId: string, category: ShortText, reason: string) => void
  'governance:computerUse:getEnabled': () => boolean
  'governance:computerUse:setEnabled': (enabled: boolean) => boolean
  'governance:computerUse:openPermissionSettings': (pane: 'accessibility' | 'screen') => void
}
