import type { ShortText } from './texts.ts'

/** Under this name count the answers about all that no rule can leave to an agent. */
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
  /** Absent: every connected service. */
  readonly platformId?: string
  readonly agentId?: string
  /** Empty: every category. */
  readonly actionCategories: readonly string[]
}

export interface PolicyContent {
  /** Action categories by agent id. */
  readonly agentAccess: Readonly<Record<string, readonly string[]>>
  readonly approvalLevels: Readonly<Record<string, ApprovalLevel>>
  readonly provisioningPermissions: Readonly<Record<string, unknown>>
  readonly computerUseAllowlist?: readonly string[]
}

export type PolicyInput = Pick<
  Policy,
  'workspaceId' | 'title' | 'scope' | 'content' | 'pros' | 'cons' | 'safestPath' | 'proposedBy'
>

/** As the table holds it. */
export interface PolicyAuditEntry {
  readonly id: string
  readonly policy_id: string
  readonly event_type: 'proposed' | 'ratified' | 'revoked' | 'amended'
  readonly actor: string
  readonly content: string
  /** The content before an amendment, as JSON. */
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

/** All decisions on one kind of action, counted. */
export interface TrustPattern {
  readonly actionCategory: string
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

/** A standing permission for one class of computer-use action in one application. */
export interface ClassGrant {
  readonly id: string
  readonly workspaceId: string
  readonly actionClass: string
  readonly targetApp: string
  readonly grantedAt: string
  readonly grantedTaskId: string | null
}

/** An action in one account of a connected service that the user has ticked not to be asked about again. */
export interface SparedAction {
  readonly id: string
  readonly credentialId: string
  /** The service, such as `gmail`. */
  readonly platformId: string
  readonly action: ShortText
  /** The service and its account, as the user calls them. */
  readonly account: ShortText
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
  /** Has the user asked about it again. */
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
  /** In an earlier version, and the user hasn't said yet whether it may be on again. */
  'governance:computerUse:wasEnabled': () => boolean
  'governance:computerUse:openPermissionSettings': (pane: 'accessibility' | 'screen') => void
}
