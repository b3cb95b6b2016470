import { isKept, workIn } from '../../../../contract/workOf.ts'
import { DEFAULT_WS_ID } from '../../../frame/storage/index.ts'
import { isLimited, keptFromSome } from '../../../models/asking/index.ts'
import { listAuthors } from '../../../records/agents/index.ts'
import {
  agentGiven,
  type CapabilityParams,
  type EarlierAnswer,
  effectOf,
  getDescriptor,
  handsOn,
  isActionNamedIn,
  isProposalOpen,
  settleSame,
} from '../../capabilities/index.ts'
import { isCalledIn } from '../screening/index.ts'
import { judgements } from './model.ts'
import type { Asked } from './prepare.ts'
import { judge, type Turn } from './turn.ts'

const QUOTED = 'I am not sure that this is your own wish.'
const KEPT = 'I have read work that only some models may read, and this may hand it on to others.'
const QUESTION = 'You asked a question. Shall I do this?'
const UNASKED = 'Your message doesn’t seem to ask for this. Shall I do it?'
const CORRECTED = 'I spoke of it as if it were done, and it wasn’t. Shall I do it?'

/**
 * The agents whose work the model has read, and only some providers may. What the chief notes down keeps these marks for good.
 * With those of all agents, it would forget most of that as soon as one of them is limited.
 */
export function confidedTo({ workOf }: Turn): string {
  const limited = listAuthors(DEFAULT_WS_ID).flatMap(author => (isLimited(author) ? author.id : []))
  return [...workOf].filter(mark => isKept(mark, limited)).join(' ')
}

/** Why the user decides: a text may have called for the action, and not the model, or it hands on what is kept. */
export function doubtOf(turn: Turn, id: string, params: CapabilityParams): string | undefined {
  const { givenBefore, given, conversation, heard } = turn
  const descriptor = getDescriptor(id)
  if (!descriptor?.read && isCalledIn([...givenBefore, ...given], id)) return QUOTED
  // An agent may have its own work.
  const hidden = keptFromSome().filter(agent => agent !== agentGiven(params))
  const [before, now] = [
    conversation.messages.slice(0, conversation.earlier),
    conversation.messages.slice(conversation.earlier),
  ].map(messages => messages.flatMap(({ content }) => workIn(content, hidden)))
  const kept = { fromUser: heard.fromUser, before: before ?? [], now: now ?? [] }
  return descriptor && handsOn(descriptor, params, kept) ? KEPT : undefined
}

/** Why a small model's change is put to the user, whatever its own rule says. */
export async function doubtOfSmall(
  turn: Turn,
  id: string,
  params: CapabilityParams,
  isWanted: IsWanted,
): Promise<string | undefined> {
  const descriptor = getDescriptor(id)
  if (!descriptor || descriptor.read) return undefined
  if (!turn.state.provider?.isLocal || !['adds', 'changes', 'starts'].includes(effectOf(descriptor)))
    return undefined
  if (turn.state.hasClaimed) return CORRECTED
  if (isQuestion(turn)) return QUESTION
  const { triggeringMessage, earlierDeeds = [] } = turn.context
  // It may be the last one in other words, which the user wanted once, or not at all.
  const isRepeated = [...earlierDeeds, ...turn.asked.values()].some(earlier => earlier.id === id)
  if (!isRepeated || isActionNamedIn(Object.values(params).map(String), triggeringMessage)) return undefined
  return (await isWanted()) ? undefined : UNASKED
}

export const isQuestion = ({ context }: Turn) => /[?？؟]/.test(context.triggeringMessage)

/** Whether the user's message wants something; undefined if the model can't tell. */
export type IsWanted = () => Promise<boolean | undefined>

/** Models repeat a call about which the user was asked with whatever these write next. */
export async function earlierAnswer(
  question: Asked | undefined,
  isWanted: IsWanted,
): Promise<EarlierAnswer | undefined> {
  if (!question) return undefined
  const isOpen = isProposalOpen(question.token)
  const wanted = await isWanted()
  if (wanted === false || (isOpen && !wanted)) return 'no'
  return isOpen && question.since === 0 ? 'yes' : 'unclear'
}

/**
 * Whether the user's message speaks for the action of a reply, or against it. Small models like to say yes: if one does so
 * to the opposite, too, it can't tell. Nor does it know a mere question from an order.
 */
export async function means(
  turn: Turn,
  what: 'isWanted' | 'isRefused',
  reply: string,
): Promise<boolean | undefined> {
  const isSmall = turn.state.provider?.isLocal
  if (isSmall && isQuestion(turn)) return undefined
  const ask = (which: typeof what) => judge(turn, judgements[which](turn.context.triggeringMessage), reply)
  if (!(await ask(what))) return false
  return isSmall && (await ask(what === 'isWanted' ? 'isRefused' : 'isWanted')) ? undefined : true
}

/** A turn in which nothing was read, so that nobody else can have a say. */
export const unread = (turn: Turn): Turn => {
  const messages = [{ role: 'user', content: turn.context.triggeringMessage }] as const
  return { ...turn, conversation: { ...turn.conversation, messages: [...messages] } }
}

export const callOf = (id: string) => `<capability_action>{"id":"${id}"}</capability_action>`

/** So many messages may lie between a question and its answer, such as when the user first asks what it means. */
const NEAR = 2

/** Closes the last question if the user's message has answered it: “no” leaves nothing to approve. */
export async function closeAnswered(turn: Turn): Promise<void> {
  const open = [...turn.asked].findLast(([, { since, token }]) => since <= NEAR && isProposalOpen(token))
  if (!open) return
  const [same, { id }] = open
  const isDone = turn.actions.some(action => action.deed && action.id === id)
  const isAnswered =
    (await means(turn, 'isRefused', callOf(id))) || (isDone && (await means(turn, 'isWanted', callOf(id))))
  if (isAnswered) settleSame(same, turn.context.sessionId)
}
