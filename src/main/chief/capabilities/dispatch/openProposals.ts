import { randomUUID } from 'node:crypto'
import { markedAsWorkOf, withoutMarks } from '../../../../contract/workOf.ts'
import { unlessAborted } from '../../../frame/work/index.ts'
import { noteDecision } from '../../../records/conversations/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'

interface PendingProposal {
  readonly id: string
  readonly params: CapabilityParams
  /** The context of the turn that has asked. */
  readonly context: DispatchContext
  readonly createdAt: number
  /** Equal for all questions about exactly the same action. */
  readonly sameAs: string
  /** The action in our own words, and what the model has written of it. */
  readonly told: string
  readonly text: string
  /** Set while it isn't known yet whether something that a turn has done was this, in other words. */
  doubtful?: Promise<void>
}

const TTL_MS = 15 * 60_000

const pending = new Map<string, PendingProposal>()

/** The questions that were answered with APPROVE, and what each was about. */
const approved = new Map<string, string>()

/** Those that were withdrawn because of an answer. */
const settled = new Set<string>()

function prune(): void {
  for (const [token, { createdAt }] of pending) {
    if (Date.now() - createdAt > TTL_MS) pending.delete(token)
  }
}

/** Keeps an action until the user decides, and answers the token that stands for it until then. */
export function keepProposal(proposal: Omit<PendingProposal, 'createdAt' | 'doubtful'>) {
  prune()
  const token = randomUUID()
  const createdAt = Date.now()
  pending.set(token, { ...proposal, createdAt })
  return { token, expiresAt: new Date(createdAt + TTL_MS).toISOString() }
}

/**
 * Withdraws the questions about an action, except for the one with the given token: it is being done, was asked about
 * again or isn't wanted. It could otherwise be done twice. Answers where the user was asked.
 */
export function settleSame(sameAs: string, sessionId: string, token?: string): DispatchContext['place'] {
  let place: DispatchContext['place']
  for (const [each, { context, ...proposal }] of pending) {
    if (each === token || proposal.sameAs !== sameAs || context.sessionId !== sessionId) continue
    pending.delete(each)
    settled.add(each)
    place = context.place
    try {
      noteDecision(sessionId, each)
    } catch (error) {
      console.warn('[Chief] a settled question still looks open in its conversation:', error)
    }
  }
  return place
}

/** An answer has done something of this kind. Whether that settles a question about the like, it only tells at its end. */
export function doubtAlike(id: string, { sessionId, over }: DispatchContext): void {
  for (const proposal of pending.values()) {
    if (proposal.id === id && proposal.context.sessionId === sessionId) proposal.doubtful = over
  }
}

/**
 * Waits for an answer under way that may have done the same, unless the user stops that. Answers whether the question is
 * settled by one.
 */
export async function settledByAnswer(token: string, signal: AbortSignal): Promise<boolean> {
  const { doubtful } = pending.get(token) ?? {}
  if (doubtful) await unlessAborted(doubtful, signal).catch(() => {})
  return settled.has(token)
}

/** Answers a waiting action, but only once. */
export function takeProposal(token: string): PendingProposal | undefined {
  prune()
  const proposal = pending.get(token)
  pending.delete(token)
  if (proposal) approved.set(token, proposal.told)
  return proposal
}

/** The agents whose work a waiting question quotes. */
export const workAskedOf = (token: string): string => pending.get(token)?.context.workOf ?? ''

/** The action of a question that is open or approved, as whoever judges it may know it. */
export const actionAsked = (token: string): string => pending.get(token)?.told ?? approved.get(token) ?? ''

/** What the model has written of an action that waits. It can quote agents' work, and speak for strangers. */
export function textAsked(token: string): string {
  const workOf = workAskedOf(token)
  const text = withoutMarks(pending.get(token)?.text ?? '')
  return workOf ? markedAsWorkOf(workOf, text) : text
}

/** Whether the user can still decide. */
export function isProposalOpen(token: string): boolean {
  prune()
  return pending.has(token)
}

/** Whether the user has pressed APPROVE, whatever has come of it by now. */
export const isApproved = (token: string): boolean => approved.has(token)

/** Withdraws a question. Answers whether there was one. */
export const declineDescriptorToken = (token: string): boolean => pending.delete(token)
