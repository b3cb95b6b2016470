import type { ChiefActionRecord, ChiefLive } from '../../../../contract/index.ts'
import { readIn } from '../../../../contract/workOf.ts'
import { type ChatMessage, keptFrom, type ProviderAdapter } from '../../../models/asking/index.ts'
import type { DispatchContext } from '../../capabilities/index.ts'
import { beforeSeen } from '../prompt/index.ts'
import type { Hearing } from './heard.ts'
import { judges } from './model.ts'
import type { Asked, Prompt } from './prepare.ts'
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
}

export interface Turn {
  readonly promptNow: (isShort?: boolean) => Prompt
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
  readonly actions: ChiefActionRecord[]
  readonly speech: Speech
  readonly live: ChiefLive
  readonly signal: AbortSignal | undefined
  /** Set if others than the user may have asked. No action is carried out then, whatever the settings say. */
  readonly isOnlyTalk: boolean | undefined
  /**
   * The agents whose work was read by the models that have replied. The replies may quote it, so another provider that
   * takes over reads them only if it may read that work.
   */
  workOf: ReadonlySet<string>
  state: TurnState
}

export const change = (turn: Turn, changes: Partial<TurnState>): void => {
  turn.state = { ...turn.state, ...changes }
}

/** The prompt for the provider that is asked. What it reads there of agents' work is noted. */
export const promptOf = (turn: Turn) => (provider: ProviderAdapter) => {
  const { isShort, unseen, messages } = turn.conversation
  const hidden = keptFrom(provider.id)
  const { text, workOf } = turn.promptNow(isShort)
  const read = [...workOf, ...messages.flatMap(({ content }) => readIn(content, hidden))]
  turn.workOf = new Set([...turn.workOf, ...read])
  change(turn, { provider: { id: provider.id, isLocal: provider.type === 'local', read } })
  return text + beforeSeen(unseen)
}

/** The model’s own judgement of a reply. */
export const judge = (turn: Turn, question: string, reply: string) =>
  judges(question, turn.state.provider?.id, promptOf(turn), turn.conversation.messages, reply, turn.signal)
