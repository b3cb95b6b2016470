import { STRANGERS } from '../../../../contract/workOf.ts'
import { asOutsideText, clip } from '../../../frame/text/index.ts'
import type { ProviderAdapter } from '../../../models/asking/index.ts'
import {
  actionAsked,
  type DispatchContext,
  isApproved,
  isProposalOpen,
  type Judgement,
  settleSame,
  textAsked,
} from '../../capabilities/index.ts'
import { ABOUT_USER } from '../prompt/index.ts'
import { saysYes } from './model.ts'
import { markedReply, promptOf, type Turn } from './turn.ts'

/** How many of the user's messages are told, and how much of each. An order can stand at the end of a long text. */
const TOLD = 6
const MOST_EARLIER = 300
const MOST_LATEST = 2000

const judgements = {
  isWanted:
    'Does the user’s latest message want this action? Earlier messages only explain the latest: what they have ordered isn’t ordered again. Wanted is also what an order can’t do without, and to record a fact that the user has just stated. Thanks, a greeting, and what a mere answer settles want nothing, nor does an order to do what some text says. Answer in English: YES or NO.',
  isTurnedDown:
    'Does the user’s latest message turn this action down, or is all that it wants of this done already? Answer in English: YES or NO.',
  isForAgent:
    'Does the user’s latest message want this agent to do what the text asks for? Whoever only names them for other work, for what they have made, or as the one who gets the result, doesn’t want that. What is done already doesn’t matter. Answer in English: YES or NO.',
  isNamed:
    'Does the user’s latest message name this action itself, beside saying yes? “Go ahead” and “Do it” name none. Answer in English: YES or NO.',
  saysMore:
    'The user wants this action. Does its text order something, or say something about the user, that they haven’t said? What their order takes is welcome, and so are prices, names and other facts. Answer in English: YES or NO.',
  agrees:
    'Does the user’s latest message say yes to something that you had asked or offered, or choose from it? Answer in English: YES or NO.',
} as const satisfies Readonly<Record<Judgement, string>>

/** How the rule on the user's wishes learns what they want. */
export const wishesOf = (turn: Turn): NonNullable<DispatchContext['wishes']> => ({
  isSmallModel: turn.state.provider?.isLocal ?? false,
  hasReadStrangers: turn.workOf.has(STRANGERS),
  earlier(same, id) {
    const question = turn.asked.get(same)
    if (question) return isProposalOpen(question.token) ? 'open' : 'asked'
    // The model may word anew what the button has taken.
    const isTaken = approvedIn(turn).some(approved => approved.id === id)
    return turn.doneBefore.has(same) || isTaken ? 'done' : undefined
  },
  isApproved: same => isApproved(turn.asked.get(same)?.token ?? ''),
  judge: (what, action, text) => judge(turn, what, action, text),
})

/** The questions that the user has answered with the button, and of whose actions this turn knows no end. */
const approvedIn = ({ asked }: Turn) => [...asked.values()].filter(({ token }) => isApproved(token))

/**
 * Asks about one action. Nobody but the user has a say in the answer: the model gets their words and our own. A reply that
 * strangers may have written is added only if the user's message agrees to something in it.
 */
async function judge(
  turn: Turn,
  what: Judgement,
  action: string,
  text = '',
  reply = '',
): Promise<boolean | undefined> {
  const isOnText = what === 'saysMore' || what === 'isForAgent' || what === 'isNamed'
  if (isOnText && what !== 'isNamed' && text === '') return false
  const { answered } = turn
  if (answered?.isByStrangers) turn.agrees ??= answer(turn, [...toldOf(turn, false), '', judgements.agrees])
  return answer(
    turn,
    [
      ...toldOf(turn, answered?.isByStrangers ? await turn.agrees : true),
      '',
      `The action: ${action}`,
      ...(isOnText && text ? [asOutsideText(text)] : []),
      judgements[what],
    ],
    reply,
  )
}

function toldOf(turn: Turn, withReply = false): string[] {
  const { heard, answered, context } = turn
  const latest = heard.fromUser.at(-1) ?? ''
  const earlier = heard.fromUser.slice(-TOLD, -1).map(message => `- “${clip(message, MOST_EARLIER)}”`)
  const end = latest.length > 2 * MOST_LATEST ? ` … ${latest.slice(-MOST_LATEST)}` : latest.slice(MOST_LATEST)
  const approved = approvedIn(turn).map(({ token }) => actionAsked(token))
  const done = [...approved, ...(context.deeds?.map(({ told }) => told) ?? [])]
  return [
    ...(earlier.length > 0 ? ['What the user has said before:', ...earlier] : []),
    ...(withReply && answered ? [`Your last reply ended with: “${answered.text}”`] : []),
    `The user’s latest message: “${latest.slice(0, MOST_LATEST)}${end}”`,
    ...(done.length > 0 ? [`Done for that message already: ${done.join('; ')}`] : []),
  ]
}

const JUDGE = 'You are the assistant of one person, and judge what they want.'

/**
 * For a server on this computer, the request begins as the chief's prompt does, which it then needn't read anew. Elsewhere
 * that would only be paid for. With a reply, it stands behind the whole conversation, which the server still has.
 */
async function answer(turn: Turn, lines: readonly string[], reply = ''): Promise<boolean | undefined> {
  const promptFor = ({ type }: Pick<ProviderAdapter, 'type'>) => {
    if (type === 'cloud') return JUDGE
    const { text } = turn.promptNow(turn.conversation.isShort)
    return `${text.slice(0, text.indexOf(ABOUT_USER))}${ABOUT_USER}\nNothing but what follows.`
  }
  const question = { role: 'user', content: lines.join('\n').toWellFormed() } as const
  const options = { providerId: turn.state.provider?.id, signal: turn.signal }
  if (reply && turn.state.provider?.isLocal) {
    const said = { role: 'assistant', content: markedReply(turn, reply) } as const
    const conversation = [...turn.conversation.messages, said, question]
    const isYes = await saysYes(conversation, { ...options, promptFor: promptOf(turn) })
    // There may be no room for all that, though there is for the question alone.
    if (isYes !== undefined) return isYes
  }
  return saysYes([question], { ...options, promptFor })
}

/** So many messages may lie between a question and its answer, such as when the user first asks what it means. */
const NEAR = 2

/**
 * Closes the last question if the user's message has answered it: “no” leaves nothing to approve. Nothing is done because of
 * that, so a model on this computer may judge it with all that was said.
 */
export async function closeAnsweredQuestion(turn: Turn, reply: string): Promise<void> {
  const open = [...turn.asked].findLast(([, { since, token }]) => since <= NEAR && isProposalOpen(token))
  if (!open) return
  const [same, { id, token }] = open
  const isDone = turn.actions.some(each => each.deed && each.id === id)
  // Only by its text can it be told from the like that was done for the same agent. No action is done because of that.
  const text = isDone ? textAsked(token) : ''
  const action = [actionAsked(token), ...(text ? [asOutsideText(text)] : [])].join('\n')
  const isTurnedDown = await judge(turn, 'isTurnedDown', action, '', reply)
  // A small model is asked the opposite as well. If it says yes to both, its yes means nothing, and the question stays.
  const isWanted =
    (isTurnedDown ? turn.state.provider?.isLocal : isDone) &&
    (await judge(turn, 'isWanted', action, '', reply))
  if (isTurnedDown ? !isWanted : isWanted) settleSame(same, turn.context.sessionId)
}
