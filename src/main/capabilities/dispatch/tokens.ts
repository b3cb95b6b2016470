import { randomUUID } from 'node:crypto'
import type { CapabilityParams } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'

interface PendingProposal {
  readonly id: string
  readonly params: CapabilityParams
  /** That of the turn which proposed it. */
  readonly context: DispatchContext
  readonly createdAt: number
}

const TTL_MS = 15 * 60_000

const pending = new Map<string, PendingProposal>()

function prune(): void {
  for (const [token, { createdAt }] of pending) {
    if (Date.now() - createdAt > TTL_MS) pending.delete(token)
  }
}

/** Keeps an action until the user decides, and answers the token that stands for it until then. */
export function keepProposal(id: string, params: CapabilityParams, context: DispatchContext) {
  prune()
  const token = randomUUID()
  const createdAt = Date.now()
  pending.set(token, { id, params, context, createdAt })
  return { token, expiresAt: new Date(createdAt + TTL_MS).toISOString() }
}

/** Hands it out once. */
export function takeProposal(token: string): PendingProposal | undefined {
  prune()
  const proposal = pending.get(token)
  pending.delete(token)
  return proposal
}

/** Whether the user can still decide. */
export function isProposalOpen(token: string): boolean {
  prune()
  return pending.has(token)
}

/** Whether there was one. */
export const declineDescriptorToken = (token: string): boolean => pending.delete(token)
