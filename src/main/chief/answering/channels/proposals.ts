import type { CapabilityOutcome, ChiefActionRecord, ChiefFact } from '../../../../contract/index.ts'
import { readIn, withoutMarks } from '../../../../contract/workOf.ts'
import { getChiefConfig } from '../../../frame/settings/index.ts'
import {
  eventMessage,
  insertWhenRoom,
  listBegun,
  listWithDeeds,
  noteDecision,
} from '../../../records/conversations/index.ts'
import {
  type DispatchOutcome,
  declineDescriptorToken,
  executeApprovedDescriptor,
  settledByAnswer,
  tellLostHandovers,
  workAskedOf,
} from '../../capabilities/index.ts'
import { isChiefPaused } from '../pause.ts'
import { recordOfApproved, recordToStore } from '../turn/index.ts'
import { workFor } from './underWay.ts'

/** Carries out what the user has approved, and tells the conversation what came of it. */
export const approveAction = (token: string, sessionId: string): Promise<CapabilityOutcome> =>
  workFor(sessionId, { token }, async work => {
    keep(() => noteDecision(sessionId, token, true))
    const asked = workAskedOf(token)
    try {
      const isSettled = await settledByAnswer(token, work.signal)
      const refused = isSettled ? notDone(SETTLED) : refusal(token, work.signal)
      const outcome = refused ?? (await executeApprovedDescriptor(token, work.signal))
      if (outcome.status === 'proposal') throw new Error('An approved action was proposed again.')
      const { id, ending } = outcome
      const reason = outcome.status === 'failed' ? outcome.reason : undefined
      const told = outcome.status === 'done' ? outcome.evidence : outcome.message
      const detail = withoutMarks(told)
      // The record has what the action has read, so that the chief's next turn knows it. If the question had expired,
      // nothing was done.
      const actions = id === 'unknown' ? [] : [recordToStore(recordOfApproved(outcome))]
      // The report can repeat what was typed for the action.
      const workOf = [asked, actions[0]?.workOf, ...readIn(told, [])].filter(Boolean).join(' ')
      if (work.isWanted) note(sessionId, { type: 'approved', id, ending, detail, reason }, actions, workOf)
      return { ...outcome, ...(outcome.status === 'done' ? { evidence: detail } : { message: detail }) }
    } finally {
      keep(() => noteDecision(sessionId, token))
    }
  })

/** It may have been done in other words, so nobody is told to ask for it again. */
const SETTLED =
  'This was resolved while your message was answered. Read there what was done before you ask again.'

const INTERRUPTED =
  'The application was closed in the middle of it, so it may have been done, or a part of it. Nobody has looked yet.'

const UNANSWERED = 'DuvevOV was closed before I could answer. What I had done or begun stands below.'

/** The start-up step for answers and approved actions that the end of the application has cut short. */
export function endInterruptedActions(): void {
  for (const { id: answerTo, sessionId, actions } of listWithDeeds()) {
    const { content, event } = eventMessage({ type: 'failure', reason: UNANSWERED })
    keep(() => insertWhenRoom(sessionId, content, { actions, event, answerTo }))
  }
  for (const { sessionId, event } of listBegun()) {
    if (event?.type !== 'proposal') continue
    const { id, token = '' } = event.proposal
    note(sessionId, { type: 'approved', id, ending: 'interrupted', detail: INTERRUPTED })
    keep(() => noteDecision(sessionId, token))
  }
  tellLostHandovers()
}

/**
 * Why an approved action isn't done; null if it is. The user can have paused the chief after it asked, or have
 * forbidden it to act, or have stopped everything before it began.
 */
function refusal(token: string, { aborted }: AbortSignal): ReturnType<typeof notDone> | null {
  const reason = isChiefPaused()
    ? 'System agents are paused. Resume them in Settings → Governance, then ask again.'
    : !getChiefConfig().inAppControl
      ? 'In-app control is off. Turn it on in Settings → Governance, then ask again.'
      : aborted && 'It was stopped before it had begun. Ask again if you still want it.'
  if (!reason) return null
  declineDescriptorToken(token)
  return notDone(reason)
}

const notDone = (message: string): Extract<DispatchOutcome, { status: 'error' }> => ({
  status: 'error',
  ending: 'error',
  id: 'unknown',
  message,
})

export function declineAction(token: string, sessionId: string): { declined: boolean } {
  const declined = declineDescriptorToken(token)
  keep(() => noteDecision(sessionId, token))
  if (declined) note(sessionId, { type: 'declined' })
  return { declined }
}

/** Stores a fact in the conversation. `workOf` are the agents whose work it may quote. */
function note(
  sessionId: string,
  fact: ChiefFact,
  actions: readonly ChiefActionRecord[] = [],
  workOf?: string,
): void {
  const { content, event } = eventMessage(fact)
  keep(() => insertWhenRoom(sessionId, content, { actions, event, workOf }))
}

/** Stores something about a decision. If that fails, the decision still counts. */
function keep(store: () => unknown): void {
  try {
    store()
  } catch (error) {
    console.warn('[Chief] a decision is missing in its conversation:', error)
  }
}
