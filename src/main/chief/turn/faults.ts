import type { ChiefActionRecord } from '../../../contract/index.ts'
import {
  falselyDeniesCapability,
  promisesActionWithoutBlock,
  type Screened,
  shouldNudgeIntent,
} from '../screening/index.ts'
import { corrections } from './corrections.ts'

const MAX_INTENT_NUDGES = 2

interface SoFar {
  readonly isCutOff: boolean
  readonly actions: readonly ChiefActionRecord[]
  readonly nudges: number
  readonly round: number
  readonly maxRounds: number
}

interface Fault {
  readonly warning: string
  readonly correction: string
  readonly isNudge: boolean
}

/**
 * What the chief says for itself opens or closes a reply. Between them a draft may promise anything in the name of
 * whoever will send it, and would be lost if it counted.
 */
function ownWords(text: string): string {
  const paragraphs = text.split('\n\n')
  return paragraphs.length < 3 ? text : [paragraphs[0], paragraphs.at(-1)].join('\n\n')
}

/** What is wrong with a reply that contains no action, if the model may still try again. */
export function faultOf(
  { text, stripped }: Screened,
  { isCutOff, actions, nudges, round, maxRounds }: SoFar,
): Fault | null {
  const tags = stripped.join(', ')
  const [tag] = stripped
  if (tag !== undefined && round < maxRounds) {
    const warning = `fabricated tool block(s) [${tags}] — forcing correction retry`
    return { warning, correction: corrections.inventedTool(tag), isNudge: false }
  }
  if (tag !== undefined) console.warn(`[Chief] stripped fabricated block(s) at cap: ${tags}`)

  const actionsDispatched = actions.filter(({ status }) => status !== 'error').length
  const promisesAction = !isCutOff && promisesActionWithoutBlock(ownWords(text))
  const limits = { nudges, round, maxNudges: MAX_INTENT_NUDGES, maxRounds }
  if (shouldNudgeIntent({ promisesAction, actionsDispatched, ...limits })) {
    const warning =
      'reply promised an action but emitted no <capability_action> — forcing act-or-decline retry'
    return { warning, correction: corrections.actOrDecline, isNudge: true }
  }
  if (falselyDeniesCapability(text) && nudges < MAX_INTENT_NUDGES && round < maxRounds) {
    const warning = 'reply denied a capability the system HAS — forcing capability-check retry'
    return { warning, correction: corrections.capabilityCheck, isNudge: true }
  }
  return null
}
