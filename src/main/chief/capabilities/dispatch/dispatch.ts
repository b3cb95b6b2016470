import { isQuestion } from '../../../../contract/words.ts'
import { getChiefConfig } from '../../../frame/settings/index.ts'
import { writeWhenRoom } from '../../../frame/storage/index.ts'
import { splitSentences } from '../../../frame/text/index.ts'
import { getAgent } from '../../../records/agents/index.ts'
import { noteCapabilityUse } from '../../../records/conversations/index.ts'
import { recordChiefAction } from '../actionLog.ts'
import {
  type CapabilityDescriptor,
  type CapabilityEffect,
  type CapabilityParams,
  effectOfCapability,
  getDescriptor,
} from '../catalogue/index.ts'
import { decideOnAsking, doubtOfAddresses, mayCarryAway, noteTextKept } from '../consent/index.ts'
import type { DispatchContext } from '../context.ts'
import { stripRefs, validateAndResolve } from '../parameters/index.ts'
import { whyUnavailable } from './available.ts'
import {
  approvedMeanwhile,
  deedOf,
  refuseDone,
  refuseRepeated,
  sameAs,
  soughtBy,
  unwantedOutcome,
  withAgentNamed,
} from './deeds.ts'
import { faultOfCall } from './faults.ts'
import { runInMain } from './inMain.ts'
import { playOnScreen } from './onScreen.ts'
import { doubtAlike, settleSame, takeProposal } from './openProposals.ts'
import { type DispatchOutcome, refusedOutcome } from './outcomes.ts'
import { callInOwnWords, doubtOfUnread } from './params.ts'
import { propose } from './propose.ts'

/** Carries one action of the chief out, or proposes it to the user, and notes in the chief's log what was done. */
export async function dispatchDescriptor(
  id: string,
  raw: CapabilityParams,
  context: DispatchContext,
): Promise<DispatchOutcome> {
  const outcome = await dispatchDescriptorUnrecorded(id, raw, context)
  const { chiefAgentId, workspaceId } = context
  const descriptor = getDescriptor(id)
  if (chiefAgentId && descriptor && outcome.status === 'done') {
    const workOf = outcome.workOf || context.workOf
    // The agent who got it, and whose work it is then, can stand in the user's message alone.
    const given = context.deeds?.findLast(deed => deed.id === id)?.params.agent
    const agent = raw.agent || (given && getAgent(String(given))?.name)
    recordChiefAction(chiefAgentId, descriptor, stripRefs({ ...raw, agent }), outcome.status, workOf)
    // On a full disk, what was done would otherwise be told as a failure.
    writeWhenRoom(`the use of ${id}`, () =>
      noteCapabilityUse(workspaceId, chiefAgentId, id, descriptor.title),
    )
  }
  return outcome
}

const SWITCHED_OFF = 'The user has switched in-app control off. Nothing was done: tell them so.'

/** These controls send what was written into a field before, which no question could show. The capabilities here can. */
const INSTEAD: Readonly<Record<string, string>> = {
  'app.play-click-2': 'task.dispatch',
  'teach.source': 'curriculum.source',
  'skillAcq.ctrl': 'curriculum.source',
}

async function dispatchDescriptorUnrecorded(
  id: string,
  raw: CapabilityParams,
  context: DispatchContext,
): Promise<DispatchOutcome> {
  const descriptor = getDescriptor(id)
  if (!descriptor) {
    return refusedOutcome(id, `'${id}' is not a capability this system defines. No action was taken.`)
  }
  const unavailable = whyUnavailable(descriptor)
  if (unavailable) return refusedOutcome(id, unavailable)
  if (INSTEAD[id] && (context.doubt || context.wishes?.hasReadStrangers)) {
    return refusedOutcome(
      id,
      `Use ${INSTEAD[id]}, which says what it is about: the user may have to read that first.`,
    )
  }
  const checked = await withAgentNamed(descriptor, validateAndResolve(descriptor, raw, context), context)
  const fault = 'error' in checked ? checked.error : faultOfCall(descriptor, checked.params, context)
  if ('error' in checked || fault) {
    const quoted = 'quoted' in checked ? checked.quoted : undefined
    return refuseDone(descriptor, raw, context) ?? refusedOutcome(id, String(fault), quoted)
  }

  const { params } = checked
  const same = sameAs(descriptor, params)
  const repeated = refuseRepeated(descriptor, same, context)
  if (repeated) return repeated

  const { gate, emit } = descriptor
  // Naming a record can take all of its kind, and whatever only reads hardly ever needs it.
  let own: ReturnType<typeof callInOwnWords> | undefined
  const inWords = () => (own ??= callInOwnWords(descriptor, params, context))
  const decision = context.approved ? 'do' : await decisionOn(descriptor, params, same, inWords, context)
  // While a model judged the action, the user may have decided.
  if (!context.approved && context.wishes?.isApproved(same)) return approvedMeanwhile(id)
  if (!context.approved && !getChiefConfig().inAppControl) return refusedOutcome(id, SWITCHED_OFF)
  if (decision === 'leave') return unwantedOutcome(id, raw.agent ? '' : getAgent(String(params.agent))?.name)
  // A task on the screen has a card of its own, which asks unless the user has named the task.
  const isOwnCard = emit === 'cuTask'
  if (decision !== 'do' && !isOwnCard) {
    const { why, isOwnIdea } = decision
    const proposal = await propose(descriptor, gate === 'none' ? 'propose' : gate, params, context, same, why)
    return proposal.status === 'proposal' ? { ...proposal, isOwnIdea } : proposal
  }
  // A card has shown its whole text then, also where the user has agreed to that in words.
  noteTextKept(id, params, context, context.approved || context.wishes?.earlier(same) === 'open')
  // Before it runs, or the user could approve it a second time meanwhile.
  const deed = deedOf(descriptor, params, context)
  const told = deed ? inWords().told : ''
  let askedIn: DispatchContext['place']
  if (deed) {
    askedIn = settleSame(same, context.sessionId)
    // Whoever says yes to a question may look into another project by now. The same order given there is one of its own.
    if (askedIn && askedIn.projectId !== context.place?.projectId) {
      const isYes = await context.wishes?.judge('agrees', inWords().told, '')
      if (isYes === false) askedIn = undefined
      else if (context.place) agreedIn.set(context.place, { ...askedIn, from: context.place.projectId })
    }
    askedIn ??= await placeOfYes(context, inWords)
    if (!context.approved) doubtAlike(id, context)
    if (!context.approved && !isOwnCard) context.onDeed?.({ ...deed, sameAs: same })
  }
  const outcome = emit
    ? await runInMain(descriptor, emit, params, { ...context, isOwnWish: decision === 'do' })
    : await playOnScreen(descriptor, params, context, deed, askedIn)
  if (deed === undefined) return { ...outcome, ...soughtBy(descriptor, params, context) }
  if (outcome.status === 'error') return outcome
  if (outcome.status === 'done') {
    context.deeds?.push({ id, params, sameAs: same, asked: JSON.stringify(raw), told })
  }
  return { ...outcome, ...deed, sameAs: same }
}

/** By turn: the project of a question to which the user has said yes while they look into another, which is `from`. */
const agreedIn = new WeakMap<object, NonNullable<DispatchContext['place']> & { from: string | null }>()

/** What follows from a yes belongs to the question's project, unless the message orders it itself, or switches to another. */
async function placeOfYes(
  { place, wishes }: DispatchContext,
  inWords: () => ReturnType<typeof callInOwnWords>,
): Promise<DispatchContext['place']> {
  const agreed = place && agreedIn.get(place)
  if (!agreed || agreed.from !== place.projectId) return undefined
  const { told, text } = inWords()
  return (await wishes?.judge('isNamed', told, text)) ? undefined : { projectId: agreed.projectId }
}

/** What these do is over once it was seen. All else lasts, such as the end of a run. */
const PASSING: readonly CapabilityEffect[] = ['reads', 'shows']

/** What is written there is sent later, as a request or as a subject to teach. */
const SENT_LATER: readonly string[] = ['app.dispatch-a-task-to-your-agents-shi', 'teach.domain']

/** Whether a text of the chief's is left in a field for the user, where it passes for their own words later. */
const leavesText = (
  { id, steps, params: declared }: CapabilityDescriptor,
  params: CapabilityParams,
): boolean =>
  (steps.at(-1)?.handoff === true || SENT_LATER.includes(id)) &&
  declared.some(({ name, type, enum: values }) => type === 'string' && !values && name in params)

/** “Да.” is no shortened word, but “Dr.” is, which has no vowel. */
const FIRST_END = /^(?![^\WAEIOUaeiou]{2,3}\.)\S+\.\s/u
const SMALL_BREAK = /(?<=\p{Ll}{2}\.)(?<!\b[^\Waeiou]{2,3}\.)\s+(?=\p{Ll})/u

/** Whether each sentence of a message asks something. Only who begins it with a small letter begins each sentence with one. */
const onlyAsks = (text: string): boolean =>
  isQuestion(text) &&
  text
    .replace(FIRST_END, '$&\n')
    .split('\n')
    .flatMap(part => (/^\p{Ll}/u.test(text) ? part.split(SMALL_BREAK) : part))
    .flatMap(splitSentences)
    .every(sentence => !/\p{L}/u.test(sentence) || isQuestion(sentence))

/** Puts what is known of an action before the rule. */
function decisionOn(
  descriptor: CapabilityDescriptor,
  params: CapabilityParams,
  same: string,
  inWords: () => ReturnType<typeof callInOwnWords>,
  context: DispatchContext,
) {
  const { triggeringMessage, wishes } = context
  const doubt =
    context.doubt ??
    doubtOfAddresses(descriptor, params, context) ??
    doubtOfUnread(descriptor, params, context)
  const isLeft = wishes?.hasReadStrangers && leavesText(descriptor, params)
  const isPassing = PASSING.includes(effectOfCapability(descriptor)) && !isLeft
  const earlier = wishes?.earlier(same, descriptor.id)
  // Whoever is asked can say yes, and ask something in return.
  const asks = earlier === 'open' ? onlyAsks : isQuestion
  const facts = {
    isGated: descriptor.gate !== 'none',
    isLasting: !isPassing || mayCarryAway(descriptor, params, context),
    isQuestion: !isPassing && asks(triggeringMessage),
    isSmallModel: wishes?.isSmallModel ?? false,
    hasReadStrangers: wishes?.hasReadStrangers ?? false,
    earlier,
    doubt,
  }
  return decideOnAsking(facts, async what => wishes?.judge(what, inWords().told, inWords().text))
}

/** Runs what the user has approved: once, and exactly as it was proposed. */
export async function executeApprovedDescriptor(
  token: string,
  signal?: AbortSignal,
): Promise<DispatchOutcome> {
  const proposal = takeProposal(token)
  if (!proposal) {
    return refusedOutcome(
      'unknown',
      'This proposal has expired or was already resolved. Ask again to recreate it.',
    )
  }
  const { id, params, context } = proposal
  return dispatchDescriptor(id, stripRefs(params), { ...context, approved: true, signal })
}
