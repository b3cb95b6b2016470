import { STRANGERS } from '../../../../contract/workOf.ts'
import { clipLine } from '../../../frame/text/index.ts'
import { appendUserFact, replaceUserFact } from '../../../records/agents/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import { textParam } from './emitter.ts'

/** A fact of the model's. What the user has written themselves stays complete. */
const MAX_LENGTH = 380

/** The removed sentence can have said two things. Only the model can tell, and it can still put the other one back. */
const REST =
  'This has removed a longer sentence. Record again, in a fact of its own, what else of it still holds.'

export function profileUpdate(params: CapabilityParams, { chiefAgentId, ...context }: DispatchContext) {
  // What comes here says only what the user has said or agreed to, whoever else was read.
  const workOf = context.workOf?.replace(STRANGERS, '').trim()
  const said = textParam(params.fact)
  const fact = said && clipLine(said, MAX_LENGTH)
  const noLongerTrue = textParam(params.noLongerTrue)
  const recorded =
    noLongerTrue === undefined
      ? appendUserFact(chiefAgentId, fact ?? '', workOf)
      : replaceUserFact(chiefAgentId, noLongerTrue, fact, workOf)
  if (recorded) console.log(`[Profile] recorded fact (${recorded.length} chars) to User.md`)
  const isLonger = recorded && noLongerTrue && noLongerTrue.length > 1.5 * recorded.length
  return { recorded, removed: noLongerTrue, ...(isLonger && { note: REST }) }
}
