import { recordChiefAction } from '../actionLog.ts'
import { type CapabilityParams, getDescriptor } from '../catalogue/index.ts'
import { INSTEAD, ownWordsOf, whyAsk } from '../consent/index.ts'
import type { DispatchContext } from '../context.ts'
import { validateAndResolve } from '../parameters/index.ts'
import { whyUnavailable } from './available.ts'
import { alreadyAsked, deedOf, refuseDone, refuseRepeated, sameAs, soughtBy, whyStillAsk } from './deeds.ts'
import { faultOf } from './faults.ts'
import { runInMain } from './inMain.ts'
import { playOnScreen } from './onScreen.ts'
import { settleSame, takeProposal } from './openProposals.ts'
import { type DispatchOutcome, refused } from './outcomes.ts'
import { stripRefs } from './params.ts'
import { propose } from './propose.ts'

/** Carries one action of the chief out, or proposes it to the user, and notes in the chief's log what was done. */
export async function dispatchDescriptor(
  id: string,
  raw: CapabilityParams,
  context: DispatchContext,
): Promise<DispatchOutcome> {
  const outcome = await dispatchDescriptorUnrecorded(id, raw, context)
  const descriptor = getDescriptor(id)
  if (context.chiefAgentId && descriptor) {
    const told = ownWordsOf(descriptor, stripRefs(raw), context)
    const workOf = ('workOf' in outcome && outcome.workOf) || context.workOf
    recordChiefAction(context.chiefAgentId, descriptor, told, outcome.status, workOf)
  }
  return outcome
}

async function dispatchDescriptorUnrecorded(
  id: string,
  raw: CapabilityParams,
  context: DispatchContext,
): Promise<DispatchOutcome> {
  const descriptor = getDescriptor(id)
  if (!descriptor) {
    return refused(id, `'${id}' is not a capability this system defines. No action was taken.`)
  }
  const unavailable = whyUnavailable(descriptor)
  if (unavailable) return refused(id, unavailable)
  const checked = validateAndResolve(descriptor, raw, context)
  const fault = 'error' in checked ? checked.error : faultOf(descriptor, checked.params, context)
  if ('error' in checked || fault) {
    const quoted = 'quoted' in checked ? checked.quoted : undefined
    return refuseDone(descriptor, raw, context) ?? refused(id, String(fault), quoted)
  }

  const { params } = checked
  const same = sameAs(descriptor, params)
  const repeated = refuseRepeated(descriptor, same, context)
  if (repeated) return repeated

  const { gate, emit } = descriptor
  const answer = context.approved ? 'yes' : await context.answerFor?.(same)
  if (answer === 'no') return alreadyAsked(id)
  const deed = deedOf(descriptor, params, context)
  const theirs = whyAsk(descriptor, params, context)
  const isSettled = theirs && !deed?.whole && (await isWantedNote(id, context))
  const why =
    (isSettled ? undefined : theirs) ?? (await whyStillAsk(descriptor, params, same, context, answer))
  if (why && INSTEAD[id]) {
    return refused(
      id,
      `Use ${INSTEAD[id]}, which says what it is about: the user may have to read that first.`,
    )
  }
  const asks = gate !== 'none' ? gate : why && 'propose'
  if (asks && !context.approved) {
    const proposal = await propose(descriptor, asks, params, context, same, why)
    const isOwnIdea = Boolean(why) && !theirs
    return proposal.status === 'proposal' ? { ...proposal, isOwnIdea } : proposal
  }
  // Before it runs, or the user could approve it a second time meanwhile.
  if (deed) settleSame(same, context.sessionId)
  const outcome = emit
    ? await runInMain(descriptor, emit, params, context)
    : await playOnScreen(descriptor, params, context, deed)
  if (deed === undefined) return { ...outcome, ...soughtBy(descriptor, params, context) }
  if (outcome.status === 'error') return outcome
  if (outcome.status === 'done') context.deeds?.push({ id, sameAs: same, asked: JSON.stringify(raw) })
  return { ...outcome, ...deed, sameAs: same }
}

/** A note steers nobody. If the user has asked for one, it is enough that they read all of it below the reply. */
const isWantedNote = async (id: string, { approved, doubt, isOwnWish }: DispatchContext): Promise<boolean> =>
  id === 'memory.write' && !approved && !doubt && Boolean(await isOwnWish?.())

/** Runs what the user has approved: once, and exactly as it was proposed. */
export async function executeApprovedDescriptor(
  token: string,
  signal?: AbortSignal,
): Promise<DispatchOutcome> {
  const proposal = takeProposal(token)
  if (!proposal) {
    return refused('unknown', 'This proposal has expired or was already resolved. Ask again to recreate it.')
  }
  const { id, params, context } = proposal
  return dispatchDescriptor(id, stripRefs(params), { ...context, approved: true, signal })
}
