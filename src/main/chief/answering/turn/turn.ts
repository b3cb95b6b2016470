import type { ChiefActionRecord, ChiefLive } from '../../../../contract/index.ts'
import { markedAsWorkOf, readIn, STRANGERS } from '../../../../contract/workOf.ts'
import { hasOutsideText } from '../../../frame/text/index.ts'
import { type ChatMessage, keptFrom, type ProviderAdapter } from '../../../models/asking/index.ts'
import type { DispatchContext } from '../../capabilities/index.ts'
import { noteOnUnseenMessages } from '../prompt/index.ts'
import type { Hearing } from './heard.ts'
import { saysYes } from './model.ts'
import type { Answered, Asked, Prompt } from './prepare.ts'
import type { Speech } from './speech.ts'
import type { TurnState } from './state.ts'

/** What the model is given of a conversation. `shorten` leaves out parts of it. */
export interface Conversation {
  readonly messages: ChatMessage[]
  /** How many of the messages are from before this turn. */
  earlier: number
  /** How many earlier messages of the conversation the model isn't given. */
  unseen: number
  /** Set if the model can't hold the whole prompt. */
  isShort?: boolean
  /** How much it then has of what is known of the user, in bytes, if that has to be less. */
  profile?: number
}

export interface Turn {
  readonly promptNow: (isShort?: boolean, profile?: number) => Prompt
  readonly conversation: Conversation
  readonly inAppControl: boolean
  readonly context: DispatchContext
  /**
   * The user's message, and everything that the model has read in this turn. If an action is repeated from here, it
   * isn't the model's own.
   */
  readonly given: string[]
  /** The same, from the conversation before this turn. */
  readonly givenBefore: readonly string[]
  /** Who has written what the chief knows. The turn adds what it reads. */
  readonly heard: Hearing
  /** What the user was asked about in this conversation, and hasn't agreed to. */
  readonly asked: ReadonlyMap<string, Asked>
  /** What was done earlier in this conversation, by its `sameAs`. */
  readonly doneBefore: ReadonlySet<string>
  readonly answered: Answered | undefined
  /** Whether the user's message agrees to something, once that was asked. */
  agrees?: Promise<boolean | undefined>
  readonly actions: ChiefActionRecord[]
  /** The pages that a vendor has found by itself for the replies. */
  found?: readonly string[]
  /** Keeps what was done, or was begun, for as long as the answer isn't stored that tells it. */
  readonly noteDeeds: (actions: readonly ChiefActionRecord[]) => void
  readonly speech: Speech
  readonly live: ChiefLive
  readonly signal: AbortSignal | undefined
  /** Only a model on this computer may be asked. */
  readonly staysLocal?: boolean | undefined
  readonly isOnlyTalk: boolean
  /**
   * The agents whose work was read by the models that have replied. The replies may quote it, so another provider that
   * takes over reads them only if it may read that work.
   */
  workOf: ReadonlySet<string>
  state: TurnState
}

export const changeState = (turn: Turn, changes: Partial<TurnState>): void => {
  turn.state = { ...turn.state, ...changes }
}

/** The prompt for the provider that is asked. What it reads there of agents' work is noted. */
export const promptOf = (turn: Turn) => (provider: ProviderAdapter) => {
  // One that takes over can have more room.
  if (provider.id !== turn.state.provider?.id) turn.conversation.profile = undefined
  const { isShort, profile, unseen, messages } = turn.conversation
  const hidden = keptFrom(provider.id)
  const { text, workOf } = turn.promptNow(isShort, profile)
  const byStrangers = messages.some(({ content }) => hasOutsideText(content)) ? [STRANGERS] : []
  const read = [...workOf, ...messages.flatMap(({ content }) => readIn(content, hidden)), ...byStrangers]
  turn.workOf = new Set([...turn.workOf, ...read])
  changeState(turn, { provider: { id: provider.id, isLocal: provider.type === 'local', read } })
  return text + noteOnUnseenMessages(unseen)
}

/** A reply as it goes on in the conversation: another provider that takes over mayn't read what it quotes of some agents' work. */
export const markedReply = ({ workOf }: Turn, reply: string): string =>
  workOf.size > 0 ? markedAsWorkOf([...workOf].join(' '), reply) : reply

const CLAIMS_DEED =
  'Does your reply say that something was done, has begun or will be done? Answer in English: YES or NO.'
const ONLY_TELLS =
  'Does your reply only tell, write or ask something, and speak of nothing done, begun or promised? Answer in English: YES or NO.'

/**
 * Whether a reply speaks of a deed. The model that wrote it is asked that, and then the opposite: small models say yes
 * to both, and their yes means nothing. Its vendor still has the conversation, and needn't read it anew.
 */
export async function claimsDeed(turn: Turn, reply: string): Promise<boolean> {
  const answered = [...turn.conversation.messages, { role: 'assistant', content: reply }] as const
  const options = { providerId: turn.state.provider?.id, promptFor: promptOf(turn), signal: turn.signal }
  const judge = (question: string) => saysYes([...answered, { role: 'user', content: question }], options)
  return (await judge(CLAIMS_DEED)) === true && (await judge(ONLY_TELLS)) !== true
}
