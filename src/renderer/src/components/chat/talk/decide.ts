import { decided, declined, type Event, type Proposal } from '../../../../shared/conversation/entry.ts'
import { messageOf } from '../../../../shared/index.ts'
import { add, changeSaid } from './conversations.ts'

/** Carries out what the chief proposed, and says below what came of it. */
export async function approve(id: string, entryId: string, proposal: Proposal): Promise<void> {
  const { token } = proposal
  if (token === undefined || proposal.isUnderWay) return
  changeSaid(id, entryId, { proposal: { ...proposal, isUnderWay: true } })
  try {
    const outcome = await window.tavik.chief.approveCapability(token, id)
    const detail = outcome.status === 'done' ? outcome.evidence : outcome.message
    settle(id, entryId, proposal, decided(proposal, outcome.ending, detail))
  } catch (error) {
    settle(id, entryId, proposal, { state: 'failed', text: messageOf(error) })
  }
}

export async function decline(id: string, entryId: string, proposal: Proposal): Promise<void> {
  const { token } = proposal
  if (token === undefined || proposal.isUnderWay) return
  const answer = await window.tavik.chief.declineCapability(token, id)
  const expired = { state: 'cancelled', text: 'The proposal had expired. Nothing was done.' } as const
  settle(id, entryId, proposal, answer.declined ? declined : expired)
}

/** Nobody has answered in time. */
export const expire = (id: string, entryId: string, { token, ...proposal }: Proposal): void =>
  changeSaid(id, entryId, { proposal })

function settle(
  id: string,
  entryId: string,
  { token, isUnderWay, ...proposal }: Proposal,
  event: Omit<Event, 'id' | 'at' | 'by'>,
): void {
  changeSaid(id, entryId, { proposal: { ...proposal, isDecided: true } })
  add(id, { id: `${entryId}-decided`, at: new Date().toISOString(), by: null, ...event })
}
