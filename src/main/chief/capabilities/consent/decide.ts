/** What is known of an action before it is done. */
export interface Facts {
  /** The user decides about it each time, whatever they have said. */
  readonly isGated: boolean
  /** It lasts, or leaves this computer. */
  readonly isLasting: boolean
  /** Another reason why the user decides. */
  readonly doubt: string | undefined
  /** The same was done or asked about before in this conversation. `open` is a question that they can still answer. */
  readonly earlier: 'done' | 'asked' | 'open' | undefined
  /** The model runs on this computer. It likes to say yes, and acts after mere questions. */
  readonly isSmallModel: boolean
  /** What the model was sent has strangers' words in it. */
  readonly hasReadStrangers: boolean
  /** The user's message only asks something, and this would change something. */
  readonly isQuestion: boolean
}

/** What a model is asked about the user's words. All but the last two it is asked without the action's own text. */
export type Judgement = 'agrees' | 'isWanted' | 'isTurnedDown' | 'isForAgent' | 'isNamed' | 'saysMore'

/** `leave`: nothing is done, and nobody is asked. */
export type Decision =
  | 'do'
  | 'leave'
  | {
      /** Why the user is asked; undefined where they always are. */
      readonly why: string | undefined
      /** Their message may not want it, so it is due an answer first. */
      readonly isOwnIdea?: true
    }

const UNSURE = 'I am not sure that your message asks for this. Shall I do it?'
const THEIR_WISH = 'I have read what others wrote, and this may be their wish.'
const ONLY_PRESSED = 'I may only do this once you press APPROVE.'
const UNJUDGED = 'I could not tell whether you agree. Press APPROVE if you do.'

/**
 * The one rule: what lasts or leaves is done unasked only if the user's latest message wants it. A good model is asked
 * about that only where strangers or an earlier turn may speak from its call; a small one always.
 */
export async function decideOnAsking(
  facts: Facts,
  judge: (what: Judgement) => Promise<boolean | undefined>,
): Promise<Decision> {
  const { isGated, doubt, earlier, isSmallModel, hasReadStrangers } = facts
  const isForUser = isGated || doubt !== undefined
  const mayBeUnwanted = facts.isLasting && (isSmallModel || (hasReadStrangers && !isForUser))
  if (!earlier && !mayBeUnwanted) return isForUser ? { why: doubt } : 'do'

  const isToBeJudged = !(isSmallModel && facts.isQuestion)
  const isWanted = isToBeJudged ? await judge('isWanted') : undefined
  // Whoever says yes to the opposite, too, can't tell.
  const isTurnedDown = isWanted !== undefined && (isSmallModel || !isWanted) && (await judge('isTurnedDown'))
  if (isWanted === false && (isTurnedDown || earlier)) return 'leave'
  if (!isWanted || isTurnedDown !== false) {
    const isJudged = isWanted !== undefined && isTurnedDown !== undefined
    if (earlier === 'open') return isJudged || !isToBeJudged ? 'leave' : { why: UNJUDGED }
    return isForUser ? { why: doubt } : { why: UNSURE, isOwnIdea: true }
  }
  if (!isForUser && !(hasReadStrangers && (await judge('saysMore')) !== false)) return 'do'
  // A word has not been enough, and the same question again wouldn't say so.
  if (earlier === 'open') return { why: ONLY_PRESSED }
  return isForUser ? { why: doubt } : { why: THEIR_WISH, isOwnIdea: true }
}
