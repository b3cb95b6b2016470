/*
 * Adds a fact about the user to the chief's own agent. The log gets the trimmed length of the
 * fact, not its words.
 */
import { appendUserFact } from '../../agents/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import { textOf } from './emitter.ts'

export function profileUpdate(params: CapabilityParams, { chiefAgentId }: DispatchContext) {
  const fact = textOf(params.fact) ?? ''
  const recorded = appendUserFact(chiefAgentId, fact)
  console.log(`[Profile] recorded fact (${fact.trim().length} chars) to User.md`)
  return { recorded }
}
