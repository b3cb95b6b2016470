import type { CuTaskProposal, SkillAcquisitionResult } from '../../../../contract/index.ts'
import { markedAsWorkOf, withoutMarks } from '../../../../contract/workOf.ts'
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
import type { ChiefTurnResult } from './result.ts'
import { shorten } from './shorten.ts'
import { type Answer, isOver, type Step, stepAfter } from './state.ts'
import { changeState, claimsDeed, promptOf, type Turn } from './turn.ts'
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
const LEFT = 'I leave it as it is.'
const NOTHING_SAID = 'I have no answer to that. Please ask me again in other words.'

/** Asks the model, carries out what it asks for and tells it what came of that, until there is an answer. */
export async function runRounds(turn: Turn): Promise<ChiefTurnResult> {
  while (!isOver(turn.state)) {
    const answer = await ask(turn).catch(error => {
      if (!turn.state.hasClaimed || turn.signal?.aborted) throw error
      console.warn('[Chief] the answer stands uncorrected:', error)
      return null
    })
    if (!answer) return said(turn)
    const [state, step] = stepAfter(turn.state, answer, turn.inAppControl, mayClaim(turn))
    turn.state = state
    const result = await take(step, turn, answer)
    if (result) return result
  }
  return said(turn, 'I hit an internal loop limit — please try again.')
}

/** Does what follows a reply. Answers the turn's result, or null if the model is to be asked again. */
async function take(step: Step, turn: Turn, answer: Answer): Promise<ChiefTurnResult | null> {
  const { speech, state } = turn
  const { reply } = answer
  const askAgain = (content: string) => {
    const owned = turn.workOf.size > 0 ? markedAsWorkOf([...turn.workOf].join(' '), reply) : reply
    turn.conversation.messages.push({ role: 'assistant', content: owned }, { role: 'user', content })
    return null
  }
  switch (step.kind) {
    case 'answer':
      return final(turn, answer, step.words)
    case 'correct':
      speech.keep(step.words)
      return askAgain(speech.told() ? step.correction + corrections.stays : step.correction)
    case 'judge':
      speech.keep(step.words)
      changeState(turn, { hasClaimed: await claimsDeed(turn, reply) })
      return turn.state.hasClaimed && turn.inAppControl && !isOver(state)
        ? askAgain(corrections.nothingDone + corrections.stays)
        : final(turn, answer, '')
    case 'sumUp': {
      speech.say(step.words)
      askAgain(step.correction)
      const closing = await ask(turn)
      return final(turn, closing, screenReply(closing.reply).text)
    }
    case 'act': {
      const outcome = await carryOut(turn, step.action)
      if ('type' in outcome) return outcome
      // A model that asks for the same a third time would never stop.
      if (outcome.isRepeated && state.repeats > 0) return said(turn)
      if (outcome.isRepeated) changeState(turn, { repeats: state.repeats + 1 })
      return askAgain(step.action.isFollowed ? `${outcome.result}\n${corrections.onlyFirst}` : outcome.result)
    }
  }
}

/** Carries an action out. Answers the result for the model, or the turn's result if that ends with it. */
async function carryOut(
  turn: Turn,
  { id, params, textBefore }: Exclude<FoundAction, { readonly error: string }>,
): Promise<ChiefTurnResult | { readonly result: string; readonly isRepeated?: boolean }> {
  const { speech, signal, context, live } = turn
  signal?.throwIfAborted()
  speech.say(screenReply(textBefore).text)
  if (isChiefPaused()) return said(turn, PAUSED)
  if (!getChiefConfig().inAppControl) return said(turn, SWITCHED_OFF)
  const descriptor = getDescriptor(id)
  const isOwn = descriptor && isUsersOwn(descriptor, params, turn.heard.fromUser)
  const workOf = isOwn ? '' : workToKeepMarked(turn)
  const unread = keptFrom(turn.state.provider?.id ?? '')
  const asked = {
    ...context,
    wishes: wishesOf(turn),
    doubt: doubtOfAction(turn, id, params),
    workOf,
    unread,
    signal,
  }
  const outcome = await carryOutInSight(id, params, asked, live)
  if (outcome.status === 'proposal') return postponeUntilAnswered(turn, outcome) ?? proposed(turn, outcome)
  const ending = handedOver(turn, outcome)
  if (ending) return ending
  const help = turn.conversation.isShort && outcome.status === 'error' ? `\n${describeAction(id)}` : ''
  const result = resultMessage(outcome) + help
  if (whyLeftUndone(outcome)) return { result, isRepeated: true }
  const record = recordOf(outcome)
  const last = turn.actions.at(-1)
  if (outcome.status === 'error' && last?.id === id && last.message === record.message) {
    return { result, isRepeated: true }
  }
  turn.actions.push(record)
  signal?.throwIfAborted()
  const read = withoutMarks(result)
  turn.given.push(read)
  noteRead(turn.heard, record, read)
  return { result }
}

/** Whether the model may say that it has done something. If something was done, the user reads what. */
const mayClaim = ({ state, isOnlyTalk, actions }: Turn): boolean =>
  Boolean(state.provider?.isLocal) && !isOnlyTalk && !actions.some(({ deed }) => deed)

async function ask(turn: Turn): Promise<Answer> {
  const { given, speech, signal, live, context, conversation } = turn
  const listener = {
    onText: speech.write,
    onNewAnswer: speech.startAgain,
    onConsent: () => changeState(turn, { mayCost: true }),
    onWait: showWaits(context.sessionId, live),
    checkMaterialChange: !turn.state.mayCost,
    shorten: (request: ModelRequest) =>
      shorten(conversation) ? { ...request, messages: [...conversation.messages] } : undefined,
    signal,
  }
  const before = turn.workOf
  const { reply, cutOff } = await callChiefModel(promptOf(turn), [...conversation.messages], listener)
  // Nothing is left of what another provider had begun to say.
  turn.workOf = new Set([...before, ...(turn.state.provider?.read ?? [])])
  if (cutOff) return { ...withoutQuotedCalls(reply, given), cutOff }
  const whole = withClosingTags(reply)
  // What stands before a call can be somebody else's, which the model only quotes.
  const call = whole.indexOf(CALL_MARKS.opening.trim())
  const meant = turn.state.isToldHow || call >= 0 ? withBareCallTagged(whole, Math.max(call, 0)) : whole
  const { isQuoting, reply: own } = withoutQuotedCalls(meant, given)
  return { reply: withoutTimesAbove(own, conversation.messages), isQuoting, cutOff }
}

function final(turn: Turn, answer: Answer, text: string): ChiefTurnResult {
  const { reply, isQuoting, cutOff } = answer
  if (!turn.inAppControl && (findAction(reply) || findBareAction(reply)))
    changeState(turn, { hasClaimed: true })
  const result = said(turn, text, isQuoting ? ONLY_QUOTED : '')
  return cutOff
    ? { ...result, ...eventMessage({ type: 'cutOff', isDeclined: cutOff === 'refused' }, result.content) }
    : result
}

function said(turn: Turn, ...words: readonly string[]) {
  const { speech, actions } = turn
  for (const part of words) speech.say(part)
  if (!speech.told()) speech.say(wordsFor(turn))
  return { type: 'text', content: speech.told(), actions, undone: remarkOnNothingDone(turn) } as const
}

/** What the user reads below a reply that says that something was done, where nothing was. */
export function remarkOnNothingDone({ state, actions, inAppControl, isOnlyTalk }: Turn): string | undefined {
  if (!state.hasClaimed || actions.some(({ deed }) => deed)) return undefined
  if (isOnlyTalk) return ONLY_TALK
  return inAppControl ? NOTHING_DONE : CONTROL_OFF
}

/** The text above the list of actions, if the model has said nothing. */
function wordsFor(turn: Turn): string {
  const { actions, state } = turn
  // Without any action, only one can have been repeated that the user doesn't want.
  if (actions.length === 0) return state.repeats > 0 ? LEFT : NOTHING_SAID
  if (actions.some(({ deed }) => deed)) return RESULTS
  return actions.every(({ status }) => status === 'error') ? NOTHING_WORKED : NOTHING_TO_ADD
}

/** Ends the turn with a question to the user. */
function proposed(
  { speech, actions, context }: Turn,
  outcome: Extract<DispatchOutcome, { readonly status: 'proposal' }>,
): ChiefTurnResult {
  const { status, params, isOwnIdea, ...proposal } = outcome
  settleSame(outcome.sameAs, context.sessionId, outcome.token)
  const told = eventMessage({ type: 'proposal', proposal }, speech.told())
  speech.speak(withNames(told.content.slice(told.event.textEnd).trim()), proposal.workOf)
  return { type: 'proposal', ...told, proposal, actions }
}

/** Ends the turn if the page has to go on with the action's result; else null. */
function handedOver({ speech, actions }: Turn, outcome: SettledOutcome): ChiefTurnResult | null {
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
    const said = speech.told()
    speech.speak(acquisition.announcement)
    const content = [said, acquisition.announcement].filter(Boolean).join('\n\n')
    return {
      type: 'skill_acquisition',
      content,
      acquisition: { ...acquisition, announcement: content },
      actions,
    }
  }
  return null
}
