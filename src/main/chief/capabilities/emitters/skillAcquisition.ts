import { runSkillAcquisition } from '../../../agentWork/skills/index.ts'
import { listExhausted, listProposed } from '../../../learning/education/index.ts'
import { getAgent } from '../../../records/agents/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import { textParam } from './emitter.ts'

export function skillAcquisition(params: CapabilityParams, { sessionId, signal }: DispatchContext) {
  const agentId = textParam(params.agent)
  const agentName = agentId ? getAgent(agentId)?.name : undefined
  return runSkillAcquisition(sessionId, String(params.query), agentName, {
    signal,
    listProposed,
    listExhausted,
  })
}
