/*
 * Settles a proposal of the chief by approval, refusal, expiry or an answer given elsewhere. A
 * proposal can be decided only while it has its token and isn't under way. Approving and declining
 * ask the chief with that token and end in `settle`, which closes the question and adds an event;
 * the other two ways only change the entry.
 */
import {
  type Event,
  outcomeOfApproved,
  outcomeOfDeclined,
  type Proposal,
  WAS_LEFT,
} from '../../../../shared/conversation/entry.ts'
import { messageOf } from '../../../../shared/index.ts'
import { markGone } from '../../../lib/player/mark.ts'
import { addEntry, changeEntry, changeSaid, conversations } from './conversations.ts'

/** Carries out what the chief proposed, and says below what came of it. */
export async function approveProposedAction(id: string, entryId: string, proposal: Proposal): Promise<void> {
  const { token } = proposal
  if (token === undefined || proposal.isUnderWay) return
  // Set before the wait, so that a second press with the changed entry returns above, and
  // `underWayIn` can list the token meanwhile.
  changeSaid(id, entryId, { proposal: { ...proposal, isUnderWay: true } })
  try {
    const outcome = await window.tavik.chief.approveCapability(token, id)
    const detail = (outcome.status === 'done' ? outcome.evidence : outcome.message) ?? ''
    const told = settle(id, entryId, proposal, outcomeOfApproved(proposal, { ...outcome, detail }))
    if (outcome.ending === 'handoff') {
      void markGone().then(() => changeEntry(id, told, entry => ({ ...entry, text: WAS_LEFT })))
    }
  } catch (error) {
    settle(id, entryId, proposal, { state: 'failed', text: messageOf(error) })
  }
}

export async function declineProposedAction(id: string, entryId: string, proposal: Proposal): Promise<void> {
  const { token } = proposal
  if (token === undefined || proposal.isUnderWay) return
  const answer = await window.tavik.chief.declineCapability(token, id)
  const expired = { state: 'cancelled', text: 'The proposal had expired. Nothing was done.' } as const
  settle(id, entryId, proposal, answer.declined ? outcomeOfDeclined : expired)
}

/**
 * Closes a question that was answered in the chat itself, or that has been asked again. It can't be approved any more.
 */
export function settledElsewhere(id: string, token: string): void {
  const asked = conversations
    .get(id)
    ?.entries.find(entry => entry.by === 'chief' && entry.proposal?.token === token)
  // One that is under way is left to `approveProposedAction`, which settles it when its outcome
  // comes.
  if (asked?.by !== 'chief' || !asked.proposal || asked.proposal.isUnderWay) return
  const { token: _, ...proposal } = asked.proposal
  changeSaid(id, asked.id, { proposal: { ...proposal, isDecided: true } })
}

/** Closes a question that nobody has answered in time. */
export const expireProposedAction = (id: string, entryId: string, { token, ...proposal }: Proposal): void =>
  changeSaid(id, entryId, { proposal })

function settle(
  id: string,
  entryId: string,
  { token, isUnderWay, ...proposal }: Proposal,
  event: Omit<Event, 'id' | 'at' | 'by'>,
): string {
  // `changeSaid` replaces the proposal as a whole, so the token and `isUnderWay` left out here are
  // gone from the entry.
  changeSaid(id, entryId, { proposal: { ...proposal, isDecided: true } })
  // Derived from the question's id, as "m" gives "m-decided", and returned so that a handoff can
  // change this event's text later.
  const told = `${entryId}-decided`
  addEntry(id, { id: told, at: new Date().toISOString(), by: null, ...event })
  return told
}
