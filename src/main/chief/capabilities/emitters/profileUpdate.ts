import { appendUserFact, replaceUserFact } from '../../../records/agents/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import { textOf } from './emitter.ts'

export function profileUpdate(params: CapabilityParams, { chiefAgentId, workOf }: DispatchContext) {
  const fact = textOf(params.fact)
  const noLongerTrue = textOf(params.noLongerTrue)
  const recorded =
    noLongerTrue === undefined
      ? appendUserFact(chiefAgentId, fact ?? '', workOf)
      : replaceUserFact(chiefAgentId, noLongerTrue, fact, workOf)
  if (recorded) console.log(`[Profile] recorded fact (${recorded.length} chars) to User.md`)
  return { recorded, removed: noLongerTrue }
}
