/*
 * Stores policies and takes them from proposed to ratified to revoked, with an audit entry for
 * each step. Every change runs inside one wrapper: it reads the policy, checks it, records the
 * event and writes within a transaction, and then tells the renderer. Content is held against the
 * constitution both when it is created and when it is amended. Scope and content are stored as
 * JSON and checked for their shape on reading, so a damaged record raises an error and doesn't
 * pass as a broader policy.
 */
import { randomUUID } from 'node:crypto'
import type {
  Policy,
  PolicyAuditEntry,
  PolicyContent,
  PolicyInput,
  PolicyScope,
} from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { broadcastToRenderer } from '../../frame/messages/index.ts'
import { type Column, db, json, table, value } from '../../frame/storage/index.ts'
import { validatePolicyProposal } from './validation.ts'

/**
 * The allowlist is left out, so an amendment carries it over as it is.
 */
export type PolicyChanges = Partial<Omit<PolicyContent, 'computerUseAllowlist'>>

const policies = table<Policy>('policies', {
  id: value(),
  workspaceId: value(),
  title: value(),
  scope: jsonOver<PolicyScope>({ actionCategories: [] }),
  content: jsonOver<PolicyContent>({ agentAccess: {}, approvalLevels: {}, provisioningPermissions: {} }),
  pros: json(),
  cons: json(),
  safestPath: value(),
  status: value(),
  proposedAt: value(),
  ratifiedAt: value(),
  revokedAt: value(),
  proposedBy: value(),
  createdAt: value(),
})

const audit = table<PolicyAuditEntry>('policy_audit', {
  id: value(),
  policy_id: value(),
  event_type: value(),
  actor: value(),
  content: value(),
  policy_snapshot: value(),
  created_at: value(),
})

/** Creates a policy. It takes effect only once the user ratifies it. */
export function createPolicy(input: PolicyInput): Policy {
  // Runs before the transaction: content that is refused leads to no row, no audit entry and no
  // broadcast.
  requireConstitutional(input.content)
  const now = new Date().toISOString()
  return changed(() => {
    const policy = policies.insert({
      id: randomUUID(),
      workspaceId: input.workspaceId,
      title: input.title,
      scope: input.scope,
      content: input.content,
      pros: input.pros,
      cons: input.cons,
      safestPath: input.safestPath,
      proposedBy: input.proposedBy,
      status: 'proposed',
      proposedAt: now,
      createdAt: now,
    })
    // The actor is whoever proposed the policy; the other events fall back to 'user'.
    record(policy.id, 'proposed', now, `Policy "${policy.title}" proposed`, policy.proposedBy)
    return policy
  })
}

export function ratifyPolicy(id: string): Policy {
  return changed(() => {
    // The status is read inside the transaction, together with the write that depends on it, so a
    // second ratification meets 'ratified' and throws.
    const { status } = existing(id)
    if (status !== 'proposed') throw new ExplainedError(`Policy ${id} is ${status}, not proposed`)
    const now = new Date().toISOString()
    record(id, 'ratified', now, `Policy ratified by user at ${now}`)
    return change(id, { status: 'ratified', ratifiedAt: now })
  })
}

export function revokePolicy(id: string, reason: string): Policy {
  return changed(() => {
    // A proposed policy can be revoked as well as a ratified one; only a second revocation is
    // refused.
    if (existing(id).status === 'revoked') throw new ExplainedError(`Policy ${id} is already revoked`)
    const now = new Date().toISOString()
    record(id, 'revoked', now, `Policy revoked: ${reason ?? 'no reason given'}`)
    return change(id, { status: 'revoked', revokedAt: now })
  })
}

/** Changes parts of a policy's content, whatever its status. If it is ratified, the changes are in force at once. */
export function amendPolicy(id: string, changes: PolicyChanges, note: string): Policy {
  return changed(() => {
    const { content: before } = existing(id)
    if (!note)
      throw new ExplainedError('Say in a note what the amendment is for: the policy’s history keeps it.')
    // Merged key by key: { send: 'auto', read: 'auto' } changed by { send: 'gate' } becomes {
    // send: 'gate', read: 'auto' }. A change can replace or add a key but not remove one, and an
    // agent's list of categories is replaced as a whole.
    const content = {
      ...before,
      agentAccess: { ...before.agentAccess, ...changes.agentAccess },
      approvalLevels: { ...before.approvalLevels, ...changes.approvalLevels },
      provisioningPermissions: { ...before.provisioningPermissions, ...changes.provisioningPermissions },
    }
    // Judges the merged content, since that is what will be stored, and does so before the event
    // is recorded.
    requireConstitutional(content)
    // The snapshot keeps the content from before the amendment; the new content is found in the
    // policy itself.
    record(id, 'amended', new Date().toISOString(), note, 'user', JSON.stringify(before))
    return change(id, { content })
  })
}

export const getPolicy = (id: string): Policy | null => policies.get(id)

/** All policies, whatever their status, the newest first. */
export const listPolicies = (workspaceId: string): Policy[] =>
  policies.where({ workspaceId }, 'ORDER BY created_at DESC, rowid DESC')

/** The policies in force, the oldest first. */
export const listRatifiedPolicies = (workspaceId: string): Policy[] =>
  policies.where({ workspaceId, status: 'ratified' }, 'ORDER BY rowid')

/** The history of a policy, the oldest entry first. */
export const listPolicyAudit = (policyId: string): PolicyAuditEntry[] =>
  audit.where({ policy_id: policyId }, 'ORDER BY rowid')

/** Changes a policy, and tells the pages to show it. */
function changed(change: () => Policy): Policy {
  // If the change throws, the error passes through here and the broadcast is never sent, so pages
  // reload only after a completed change.
  const policy = db.transaction(change)
  broadcastToRenderer('ui:stateChanged', { domain: 'governance' })
  return policy
}

function existing(id: string): Policy {
  const policy = getPolicy(id)
  if (!policy) throw new ExplainedError(`Policy ${id} not found`)
  return policy
}

/**
 * The cast relies on the callers: each has already found the policy through `existing` in the same
 * transaction.
 */
const change = (id: string, patch: Partial<Policy>) => policies.update(id, patch) as Policy

function record(
  policyId: string,
  event: PolicyAuditEntry['event_type'],
  at: string,
  content: string,
  actor = 'user',
  snapshot: string | null = null,
): void {
  audit.insert({
    id: randomUUID(),
    policy_id: policyId,
    event_type: event,
    actor,
    content,
    policy_snapshot: snapshot,
    created_at: at,
  })
}

/**
 * Turns the verdict into an error, whose message names the broken guarantee.
 */
function requireConstitutional(content: Partial<PolicyContent>): void {
  const validation = validatePolicyProposal({ content })
  if (!validation.valid) throw new ExplainedError(validation.message)
}

/**
 * A stored record in which fields may be missing. If it isn't a record at all it is damaged, and isn't filled in: it
 * could then allow more than it did.
 */
function jsonOver<Value extends object>(defaults: Value): Column<Value> {
  return {
    read(stored) {
      const given: unknown = JSON.parse(String(stored))
      // A stored null gets past this test, because its type is 'object', but Object.entries then
      // throws a TypeError too.
      if (kindOf(given) !== 'object') throw new TypeError('There is no record')
      // A null part counts as missing; spread as it is, it would overwrite the default.
      const parts = Object.entries(given as object).filter(([, part]) => part !== null)
      const whole: Value = { ...defaults, ...Object.fromEntries(parts) }
      // Compares just the parts that have a default, so optional ones such as platformId may be
      // absent. An actionCategories of 5 is a 'number' where the default is a 'list', and throws.
      for (const part in defaults) {
        if (kindOf(whole[part]) !== kindOf(defaults[part]))
          throw new TypeError(`'${part}' is of another kind`)
      }
      return whole
    },
    write: given => JSON.stringify(given),
  }
}

/**
 * Lists need a name of their own, since typeof calls them 'object' and a list could then stand in
 * for a record.
 */
const kindOf = (part: unknown) => (Array.isArray(part) ? 'list' : typeof part)
