import type { ChiefActionRecord, CuTaskProposal, SkillAcquisitionResult } from '../../../../contract/index.ts'
import { STRANGERS, withoutMarks } from '../../../../contract/workOf.ts'
import { getChiefConfig } from '../../../frame/settings/index.ts'
import { CALL_MARKS, keptFrom, type ModelRequest } from '../../../models/asking/index.ts'
import { eventMessage, withNames } from '../../../records/conversations/index.ts'
import {
  type DispatchOutcome,
  getDescriptor,
  isUsersOwn,
  type SettledOutcome,
  settleSame,
} from '../../capabilities/index.ts'
import { isChiefPaused, PAUSED } from '../pause.ts'
import { describeAction } from '../prompt/index.ts'
import {
  type FoundAction,
  findAction,
  findBareAction,
  screenReply,
  withBareCallTagged,
  withClosingTags,
  withoutQuotedCalls,
} from '../screening/index.ts'
import { carryOutInSight, showWaits } from './act.ts'
import { recordOf, resultMessage, whyLeftUndone } from './actionRecord.ts'
import { corrections } from './corrections.ts'
import { doubtOfAction, workToKeepMarked } from './doubts.ts'
import { noteRead, postponeUntilAnswered } from './heard.ts'
import { callChiefModel, withoutTimesAbove } from './model.ts'
import { SHORTER_PROFILES } from './prepare.ts'
import type { ChiefTurnResult } from './result.ts'
import { shorten } from './shorten.ts'
import { type Answer, isOver, type Step, stepAfter } from './state.ts'
import { type Conversation, changeState, claimsDeed, markedReply, promptOf, type Turn } from './turn.ts'
import { wishesOf } from './wishes.ts'

const NOTHING_DONE = 'Nothing was done beyond this answer.'
const CONTROL_OFF = 'Nothing was done: in-app control is off. You can turn it on in Settings → Governance.'
const SWITCHED_OFF =
  'In-app control was switched off, so I did nothing further. You can turn it on in Settings → Governance.'
const ONLY_TALK = 'I only answer during a meeting. Ask me in the chat to do something.'

const ONLY_QUOTED = 'The action in this text is a quote. I did not carry it out.'
const NOTHING_TO_ADD = 'I have nothing to add.'
const RESULTS = 'This is what came of it:'
const NOTHING_WORKED = 'That did not work. Please ask me again in other words.'
const LEFT_AS_IT_IS = 'I leave it as it is.'
const NOTHING_SAID = 'I have no answer to that. Please ask me again in other words.'

/** Asks the model, carries out what it asks for and tells it what came of that, until there is an answer. */
export async function runRounds(turn: Turn): Promise<ChiefTurnResult> {
  while (!isOver(turn.state)) {
    const answer = await askModel(turn).catch(error => {
      if (!turn.state.hasClaimed || turn.signal?.aborted) throw error
      console.warn('[Chief] the answer stands uncorrected:', error)
      return null
    })
    if (!answer) return endWithWords(turn)
    const [state, step] = stepAfter(turn.state, answer, turn.inAppControl, mayClaimFalsely(turn))
    turn.state = state
    const result = await followStep(step, turn, answer)
    if (result) return result
  }
  return endWithWords(turn, 'I hit an internal loop limit — please try again.')
}

/** Does what follows a reply. Answers the turn's result, or null if the model is to be asked again. */
async function followStep(step: Step, turn: Turn, answer: Answer): Promise<ChiefTurnResult | null> {
  const { speech, state } = turn
  const { reply } = answer
  const askAgain = (content: string) => {
    const said = { role: 'assistant', content: markedReply(turn, reply) } as const
    turn.conversation.messages.push(said, { role: 'user', content })
    return null
  }
  switch (step.kind) {
    case 'answer':
      return endWithAnswer(turn, answer, step.words)
    case 'correct':
      speech.keep(step.words)
      return askAgain(speech.told() ? step.correction + corrections.stays : step.correction)
    case 'judge':
      speech.keep(step.words)
      changeState(turn, { hasClaimed: await claimsDeed(turn, reply) })
      return turn.state.hasClaimed && turn.inAppControl && !isOver(state)
        ? askAgain(corrections.nothingDone + corrections.stays)
        : endWithAnswer(turn, answer, '')
    case 'sumUp': {
      speech.say(step.words)
      askAgain(step.correction)
      const summary = await askModel(turn)
      return endWithAnswer(turn, summary, screenReply(summary.reply).text)
    }
    case 'act': {
      const outcome = await carryOutAction(turn, step.action)
      if ('type' in outcome) return outcome
      // The model was told once that this leads nowhere. If it asks again, it would go on for ever.
      if (outcome.isRepeatedOrUnwanted && state.repeats > 0) return endWithWords(turn)
      if (outcome.isRepeatedOrUnwanted) changeState(turn, { repeats: state.repeats + 1 })
      return askAgain(step.action.isFollowed ? `${outcome.result}\n${corrections.onlyFirst}` : outcome.result)
    }
  }
}

/**
 * Carries an action out. Answers the result for the model, or the turn's result if that ends with it. With
 * `isRepeatedOrUnwanted`, nothing new was done: it was done before, has failed in the same way, or the user doesn't
 * want it.
 */
async function carryOutAction(
  turn: Turn,
  { id, params, textBefore }: Exclude<FoundAction, { readonly error: string }>,
): Promise<ChiefTurnResult | { readonly result: string; readonly isRepeatedOrUnwanted?: boolean }> {
  const { speech, signal, context, live } = turn
  signal?.throwIfAborted()
  speech.say(screenReply(textBefore).text)
  if (isChiefPaused()) return endWithWords(turn, PAUSED)
  if (!getChiefConfig().inAppControl) return endWithWords(turn, SWITCHED_OFF)
  const descriptor = getDescriptor(id)
  const isInUsersWords = descriptor && isUsersOwn(descriptor, params, turn.heard.fromUser)
  const workOf = isInUsersWords ? '' : workToKeepMarked(turn)
  const unread = keptFrom(turn.state.provider?.id ?? '')
  const callContext = {
    ...context,
    wishes: wishesOf(turn),
    doubt: doubtOfAction(turn, id, params),
    workOf,
    unread,
    signal,
    onDeed: (deed: Partial<ChiefActionRecord>) =>
      turn.noteDeeds([...turn.actions, { id, status: 'failed', ending: 'interrupted', ...deed }]),
  }
  const outcome = await carryOutInSight(id, params, callContext, live)
  if (outcome.status === 'proposal')
    return postponeUntilAnswered(turn, outcome) ?? endWithProposal(turn, outcome)
  const ending = endWithHandover(turn, outcome)
  if (ending) return ending
  const howToCall = turn.conversation.isShort && outcome.status === 'error' ? `\n${describeAction(id)}` : ''
  const result = resultMessage(outcome) + howToCall
  if (whyLeftUndone(outcome)) return { result, isRepeatedOrUnwanted: true }
  const record = recordOf(outcome)
  const lastAction = turn.actions.at(-1)
  if (outcome.status === 'error' && lastAction?.id === id && lastAction.message === record.message) {
    turn.noteDeeds(turn.actions)
    return { result, isRepeatedOrUnwanted: true }
  }
  turn.actions.push(record)
  turn.noteDeeds(turn.actions)
  signal?.throwIfAborted()
  const resultWithoutMarks = withoutMarks(result)
  turn.given.push(resultWithoutMarks)
  noteRead(turn.heard, record, resultWithoutMarks)
  return { result }
}

/**
 * Whether the reply may speak of a deed that wasn't done, so that the model has to be asked about it. Only models on
 * this computer do that. Where something was done, the user reads below the reply what it was.
 */
const mayClaimFalsely = ({ state, isOnlyTalk, actions }: Turn): boolean =>
  Boolean(state.provider?.isLocal) && !isOnlyTalk && !actions.some(({ deed }) => deed)

/** Whether the next thing to go is the exchange that the user’s message may follow from, though nothing was read since. */
const wouldForgetAll = ({ earlier, isShort, messages }: Conversation): boolean =>
  Boolean(isShort) && earlier === 2 && messages.length === 3

/** Before that, and at last, the model goes without most of what is known of the user, and then without all of it. */
function knowsLess({ conversation, promptNow }: Turn): boolean {
  const lengthWith = (profile?: number) => promptNow(true, profile).text.length
  const isLess = (profile: number) => lengthWith(profile) < lengthWith(conversation.profile)
  const less = SHORTER_PROFILES.find(isLess)
  conversation.profile = less ?? conversation.profile
  return less !== undefined
}

async function askModel(turn: Turn): Promise<Answer> {
  const { given, speech, signal, live, context, conversation } = turn
  const { found, heard } = turn
  const before = heard.now.length
  const noteFound = (pages: readonly string[]) => {
    turn.found = [...new Set([...(turn.found ?? []), ...pages])]
    heard.now.splice(before, 1, turn.found.join('\n'))
  }
  let searched: readonly string[] | undefined
  const listener = {
    onText: speech.write,
    onNewAnswer() {
      searched = undefined
      speech.startAgain()
    },
    onSearched(pages: readonly string[]) {
      searched = pages
      // A link can be pressed while the reply is still being written. It can break off, and what there is of it is kept, also
      // where another provider has begun anew.
      noteFound(pages)
      turn.workOf = new Set([...turn.workOf, STRANGERS])
    },
    onConsent: () => changeState(turn, { mayCost: true }),
    onWait: showWaits(context.sessionId, live),
    checkMaterialChange: !turn.state.mayCost && !turn.staysLocal,
    shorten(request: ModelRequest, isForThoughts = false) {
      const mayKnowLess = () => !isForThoughts && knowsLess(turn)
      return (wouldForgetAll(conversation) && mayKnowLess()) || shorten(conversation) || mayKnowLess()
        ? { ...request, messages: [...conversation.messages] }
        : undefined
    },
    signal,
    staysLocal: turn.staysLocal,
  }
  const readBefore = turn.workOf
  const { reply, cutOff } = await callChiefModel(promptOf(turn), [...conversation.messages], listener)
  // Another provider may have begun this reply and failed. What only that one has read isn't in it.
  turn.workOf = new Set([...readBefore, ...(turn.state.provider?.read ?? [])])
  heard.now.splice(before)
  turn.found = found
  if (searched) noteFound(searched)
  if (turn.found) turn.workOf = new Set([...turn.workOf, STRANGERS])
  if (cutOff) return { ...withoutQuotedCalls(reply, given), cutOff }
  const closedReply = withClosingTags(reply)
  // A call in other tags than ours counts from where they begin. Before that, the model may only be quoting.
  const callStart = closedReply.indexOf(CALL_MARKS.opening.trim())
  const replyWithBlock =
    turn.state.isToldHow || callStart >= 0
      ? withBareCallTagged(closedReply, Math.max(callStart, 0))
      : closedReply
  const { isQuoting, reply: own } = withoutQuotedCalls(replyWithBlock, given)
  return { reply: withoutTimesAbove(own, conversation.messages), isQuoting, cutOff }
}

function endWithAnswer(turn: Turn, answer: Answer, text: string): ChiefTurnResult {
  const { reply, isQuoting, cutOff } = answer
  if (!turn.inAppControl && (findAction(reply) || findBareAction(reply)))
    changeState(turn, { hasClaimed: true })
  const result = endWithWords(turn, text, isQuoting ? ONLY_QUOTED : '')
  return cutOff
    ? { ...result, ...eventMessage({ type: 'cutOff', isDeclined: cutOff === 'refused' }, result.content) }
    : result
}

function endWithWords(turn: Turn, ...words: readonly string[]) {
  const { speech, actions } = turn
  for (const part of words) speech.say(part)
  if (!speech.told()) speech.say(wordsInPlaceOfReply(turn))
  return { type: 'text', content: speech.told(), actions, undone: remarkOnNothingDone(turn) } as const
}

/** What the user reads below a reply that says that something was done, where nothing was. */
export function remarkOnNothingDone({ state, actions, inAppControl, isOnlyTalk }: Turn): string | undefined {
  if (!state.hasClaimed || actions.some(({ deed }) => deed)) return undefined
  if (isOnlyTalk) return ONLY_TALK
  return inAppControl ? NOTHING_DONE : CONTROL_OFF
}

/** What stands above the list of actions if the model has said nothing. */
function wordsInPlaceOfReply(turn: Turn): string {
  const { actions, state } = turn
  // What the user doesn't want counts as repeated, but isn't listed among the actions.
  if (actions.length === 0) return state.repeats > 0 ? LEFT_AS_IT_IS : NOTHING_SAID
  if (actions.some(({ deed }) => deed)) return RESULTS
  return actions.every(({ status }) => status === 'error') ? NOTHING_WORKED : NOTHING_TO_ADD
}

/** Ends the turn with a question to the user. */
function endWithProposal(
  { speech, actions, context }: Turn,
  outcome: Extract<DispatchOutcome, { readonly status: 'proposal' }>,
): ChiefTurnResult {
  const { status, params, isOwnIdea, aloud, ...proposal } = outcome
  settleSame(outcome.sameAs, context.sessionId, outcome.token)
  const message = eventMessage({ type: 'proposal', proposal }, speech.told())
  const heard = eventMessage({ type: 'proposal', proposal: { ...proposal, paramsSummary: aloud } })
  speech.speak(withNames(heard.content), proposal.workOf)
  return { type: 'proposal', ...message, proposal, actions }
}

/** Ends the turn if the page has to go on with the action's result; else null. */
function endWithHandover({ speech, actions }: Turn, outcome: SettledOutcome): ChiefTurnResult | null {
  if (outcome.status !== 'done') return null
  const { id, result } = outcome
  if (id === 'computer_use_task') {
    return {
      type: 'cu_task',
      content: speech.told(),
      cuTask: result as CuTaskProposal,
      actions,
    }
  }
  if (id === 'search_skills') {
    const acquisition = result as SkillAcquisitionResult
    const saidBefore = speech.told()
    speech.speak(acquisition.announcement)
    const content = [saidBefore, acquisition.announcement].filter(Boolean).join('\n\n')
    return {
      type: 'skill_acquisition',
      content,
      acquisition: { ...acquisition, announcement: content },
      actions,
    }
  }
  return null
}
