import {
  beforeCalls,
  type FoundAction,
  findAction,
  findBareAction,
  screenReply,
  type Unquoted,
} from '../screening/index.ts'
import { corrections, saysItStands } from './corrections.ts'
import type { Reply } from './model.ts'

/** So many actions are carried out within one turn. */
const MAX_ACTIONS = 4

export type Answer = Reply & Unquoted

/** How far a turn has come with its model. */
export interface TurnState {
  /** How many replies were followed by another request. */
  readonly rounds: number
  /** How often the model has asked for what is done already. */
  readonly repeats: number
  /** The model was told how an action is written. If it uses a format of its own again, that one is taken. */
  readonly isToldHow: boolean
  /** The model's reply said that something was done, and nothing was. It was asked to do it, and the reply stands. */
  readonly hasClaimed: boolean
  /** Who has replied last. Small models, which run on this computer, claim a lot and act after mere questions. */
  readonly provider?: {
    readonly id: string
    readonly isLocal: boolean
    /** The agents whose work it has read. */
    readonly read: readonly string[]
  }
  /** The user has agreed that a paid provider takes over, which counts for the whole turn. */
  readonly mayCost: boolean
}

export const BEGUN: TurnState = {
  rounds: 0,
  repeats: 0,
  isToldHow: false,
  hasClaimed: false,
  mayCost: false,
}

/** What follows a reply. `words` is what it says to the user. */
export type Step =
  | { readonly kind: 'correct'; readonly words: string; readonly correction: string }
  | { readonly kind: 'act'; readonly action: Exclude<FoundAction, { readonly error: string }> }
  /** The model has to be asked whether its reply speaks of something done. */
  | { readonly kind: 'judge'; readonly words: string }
  /** No further action is carried out: the model says what was done. */
  | { readonly kind: 'sumUp'; readonly words: string; readonly correction: string }
  | { readonly kind: 'answer'; readonly words: string }

/**
 * Decides what follows a reply of the model. Nothing is carried out here. With `mayClaim`, the reply may say that something
 * was done though nothing was.
 */
export function stepAfter(
  state: TurnState,
  { reply, isQuoting, cutOff }: Answer,
  inAppControl: boolean,
  mayClaim: boolean,
): readonly [TurnState, Step] {
  const isLast = state.rounds === MAX_ACTIONS
  const next = { ...state, rounds: state.rounds + 1 }
  const bare = isQuoting ? null : findBareAction(reply)
  const action = inAppControl ? (findAction(reply) ?? bare) : null
  if (action && 'error' in action) {
    const step = {
      kind: 'correct',
      words: beforeCalls(reply),
      correction: corrections.badBlock(action.error),
    } as const
    return [{ ...next, isToldHow: state.isToldHow || action === bare }, step]
  }
  if (action && isLast) {
    return [
      next,
      { kind: 'sumUp', words: beforeCalls(reply), correction: corrections.actionCap(MAX_ACTIONS) },
    ]
  }
  if (action) return [next, { kind: 'act', action }]

  const { text, stripped } = screenReply(reply)
  const [invented] = isQuoting ? [] : stripped
  if (invented !== undefined) {
    console.warn(
      `[Chief] fabricated tool block(s) [${stripped.join(', ')}]: ${isLast ? 'stripped' : 'correcting'}`,
    )
    if (!isLast)
      return [
        next,
        { kind: 'correct', words: beforeCalls(reply), correction: corrections.inventedTool(invented) },
      ]
  }
  if (state.hasClaimed) return [next, { kind: 'answer', words: saysItStands(text) ? '' : text }]
  const isToBeJudged = mayClaim && reply !== '' && !isQuoting && !cutOff
  return [next, { kind: isToBeJudged ? 'judge' : 'answer', words: text }]
}

/** Whether no other request may follow. A model that has to be corrected each time would be asked for ever. */
export const isOver = ({ rounds }: TurnState): boolean => rounds > MAX_ACTIONS
