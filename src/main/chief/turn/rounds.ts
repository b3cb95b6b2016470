/*
 * Runs the exchange between the model and the actions of a turn until something ends it: an
 * answer, a pause, a proposal for the user to decide on, or a result that the page goes on with. A
 * round asks for a reply and looks for an action in it. Then it ends the turn, sends the model a
 * correction, or carries the action out and hands its result back as the next user message. The
 * `Turn` is shared and changed in place, so the order in which messages, results and records are
 * pushed matters to the next round.
 */
import type { ChiefActionRecord, CuTaskProposal, SkillAcquisitionResult } from '../../../contract/index.ts'
import type { DispatchContext, DispatchOutcome } from '../../capabilities/index.ts'
import { tell } from '../../conversations/index.ts'
import type { ChatMessage } from '../../models/index.ts'
import { isChiefPaused, PAUSED } from '../pause.ts'
import {
  findAction,
  isCalledIn,
  sanitizeForDisplay,
  screenReply,
  type Unquoted,
  unquoted,
} from '../screening/index.ts'
import { act } from './act.ts'
import { isRead, recordOf, resultMessage, type SettledOutcome } from './actionRecord.ts'
import { corrections } from './corrections.ts'
import { faultOf } from './faults.ts'
import { callChiefModel, type Reply } from './model.ts'
import type { ChiefTurnResult } from './result.ts'
import type { Speech } from './speech.ts'

/**
 * Rounds are counted, so a correction uses one up just as an action does. With 4, rounds 0 to 4
 * ask five times, and an action in round 4 leads to one closing question: six at most.
 */
const MAX_ACTIONS_PER_TURN = 4

const CONTROL_OFF =
  'I did not do anything: in-app control is off. You can turn it on in Settings → Governance.'
const ONLY_QUOTED = 'The action in this text is a quote. I did not carry it out.'
const NOTHING_SAID = 'I have no answer to that. Please ask me again in other words.'

type Answer = Reply & Unquoted

export interface Turn {
  readonly systemPrompt: string
  readonly inAppControl: boolean
  readonly context: DispatchContext
  readonly messages: ChatMessage[]
  /** What the user has said and the model has read in this turn: an action in it isn't the model's own. */
  readonly given: string[]
  /** The same of the conversation before. */
  readonly givenBefore: readonly string[]
  /** The same of the context, to which the turn adds what it reads. */
  readonly heard: { readonly fromOutside: string[] }
  readonly actions: ChiefActionRecord[]
  readonly speech: Speech
  readonly signal: AbortSignal | undefined
}

/** Asks the model, carries out what it asks for and tells it what came of that, until there is an answer. */
export async function runRounds(turn: Turn): Promise<ChiefTurnResult> {
  const { messages, actions, speech, context, signal } = turn
  const maxRounds = MAX_ACTIONS_PER_TURN
  let nudges = 0

  const answerWith = (reply: string, content: string) =>
    messages.push({ role: 'assistant', content: reply }, { role: 'user', content })
  const correct = (reply: string, correction: string) => {
    answerWith(reply, correction)
    speech.withdraw()
  }

  for (let round = 0; round <= maxRounds; round++) {
    const answer = await ask(turn)
    const { reply, isQuoting, isCutOff } = answer
    const action = turn.inAppControl ? findAction(reply) : null
    if (!action) {
      const screened = screenReply(reply)
      // Told to act, the model would put the quoted action into words of its own.
      const fault = isQuoting ? null : faultOf(screened, { isCutOff, actions, nudges, round, maxRounds })
      if (!fault) return said(turn, answer, screened.text, speech.narrations)
      console.warn(`[Chief] ${fault.warning}`)
      if (fault.isNudge) nudges++
      correct(reply, turn.inAppControl ? fault.correction : corrections.controlOff)
      continue
    }
    if ('error' in action) {
      correct(reply, corrections.badBlock(action.error))
      continue
    }
    // An action in the last round is refused, as no round is left in which the model could answer
    // to its result.
    if (round === maxRounds) {
      answerWith(reply, corrections.actionCap(MAX_ACTIONS_PER_TURN))
      const closing = await ask(turn)
      return said(turn, closing, screenReply(closing.reply).text)
    }

    // Has to stand before `act`: a stop that came with the end of the reply would otherwise still
    // let its action run.
    signal?.throwIfAborted()
    speech.narrate(screenReply(action.textBefore).text)
    if (isChiefPaused()) return spoken(turn, PAUSED, speech.narrations)
    // An action that is called in what the user said or the model read, now or earlier, may not be
    // the model's own, and the dispatcher is told so.
    const mustAsk = isCalledIn([...turn.givenBefore, ...turn.given], action.id)
    const outcome = await act(action.id, action.params, { ...context, mustAsk })
    if (outcome.status === 'proposal') return proposed(turn, outcome)
    // Comes before the push, because the action with which a turn ends isn't listed among
    // `actions`.
    const ending = handedOver(turn, outcome)
    if (ending) return ending
    actions.push(recordOf(outcome))
    const result = resultMessage(outcome)
    // The next `ask` holds its reply against `given`, so the result has to be in there by then.
    turn.given.push(result)
    if (isRead(outcome)) turn.heard.fromOutside.push(result)
    answerWith(reply, result)
  }
  // Reached when round 4 ends in a correction, for a fault or a bad block: the correction is
  // pushed, but no round follows to ask again.
  return { type: 'text', content: 'I hit an internal loop limit — please try again.', actions }
}

async function ask({ systemPrompt, messages, given, speech, signal }: Turn): Promise<Answer> {
  speech.begin()
  const { reply, isCutOff } = await callChiefModel(systemPrompt, messages, {
    onText: speech.write,
    onNewAnswer: speech.withdraw,
    signal,
  })
  return { ...unquoted(reply, given), isCutOff }
}

/** A user who is told nothing, or of an action that can't have happened, would wait for it. */
function finalText({ inAppControl }: Turn, { reply, isQuoting }: Answer, text: string): string {
  if (isQuoting) return `${text}\n\n${ONLY_QUOTED}`
  if (!inAppControl && findAction(reply)) return `${text}\n\n${CONTROL_OFF}`
  return sanitizeForDisplay(text) ? text : NOTHING_SAID
}

/**
 * For a reply that was cut off, what `tell` answers is spread last and so takes precedence over
 * the content from `spoken`.
 */
function said(turn: Turn, answer: Answer, text: string, before?: readonly string[]): ChiefTurnResult {
  const result = spoken(turn, finalText(turn, answer, text), before)
  return answer.isCutOff ? { ...result, ...tell({ type: 'cutOff' }, result.content) } : result
}

/**
 * Commits only the closing text. What was said before goes into the written content alone, one
 * remark to a line, with a blank line between it and the text; empty parts are dropped.
 */
function spoken({ speech, actions }: Turn, text: string, before: readonly string[] = []): ChiefTurnResult {
  speech.commit(text)
  const content = sanitizeForDisplay([before.join('\n'), text].filter(Boolean).join('\n\n'))
  return { type: 'text', content, actions }
}

/** The user decides, and the turn is over. */
function proposed(
  { speech, actions }: Turn,
  outcome: Extract<DispatchOutcome, { readonly status: 'proposal' }>,
): ChiefTurnResult {
  const { status, params, ...proposal } = outcome
  const told = tell({ type: 'proposal', proposal }, speech.narrations.join('\n\n'))
  speech.commit(told.content.slice(told.event.textEnd))
  return { type: 'proposal', ...told, proposal, actions }
}

/** What the page goes on with ends the turn as well. */
function handedOver({ speech, actions }: Turn, outcome: SettledOutcome): ChiefTurnResult | null {
  if (outcome.status !== 'done') return null
  const { id, result } = outcome
  if (id === 'computer_use_task') {
    return {
      type: 'cu_task',
      content: speech.narrations.join('\n\n'),
      cuTask: result as CuTaskProposal,
      actions,
    }
  }
  if (id === 'search_skills') {
    const acquisition = result as SkillAcquisitionResult
    const { announcement: content } = acquisition
    speech.commit(content)
    return { type: 'skill_acquisition', content, acquisition, actions }
  }
  return null
}
