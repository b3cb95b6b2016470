import { appendUserFact } from '../../agents/index.ts'
import { ExplainedError } from '../../errors/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import type { DispatchContext, Heard } from '../context.ts'
import { textOf } from './emitter.ts'

export function profileUpdate(params: CapabilityParams, { chiefAgentId, heard }: DispatchContext) {
  const fact = textOf(params.fact) ?? ''
  if (heard && isFromOutside(fact, heard)) {
    throw new ExplainedError(
      'This stands in something that you have read; the user has not said it. Nothing was recorded. Only what the user says about themselves goes into the profile.',
    )
  }
  const recorded = appendUserFact(chiefAgentId, fact)
  console.log(`[Profile] recorded fact (${fact.trim().length} chars) to User.md`)
  return { recorded }
}

/**
 * Whether a fact is made of words from elsewhere, and hardly any of the user's. It can only be a guess: models put facts
 * into words, and a language, of their own.
 */
function isFromOutside(fact: string, { fromUser, fromOutside }: Heard): boolean {
  const words = [...wordsOf([fact])].filter(word => !EVERYWHERE.has(word))
  const said = wordsOf(fromUser)
  const read = wordsOf(fromOutside)
  const unsaid = words.filter(word => !said.has(word))
  const isHardlySaid = (words.length - unsaid.length) * 4 < words.length
  return isHardlySaid && unsaid.filter(word => read.has(word)).length * 2 >= words.length
}

/** By their beginnings, so that "lives" is "live". */
const wordsOf = (texts: readonly string[]): ReadonlySet<string> =>
  new Set(
    texts.flatMap(text => text.toLowerCase().match(/[\p{L}\p{N}]{3,}/gu) ?? []).map(word => word.slice(0, 4)),
  )

const EVERYWHERE = wordsOf(['the user and for'])
