/*
 * Starts a search for skills in the session of the turn and passes on its abort signal. Without an
 * agent, or with an id that getAgent doesn't find, the search runs without an agent's name.
 */
import { getAgent } from '../../agents/index.ts'
import { listExhausted, listProposed } from '../../education/index.ts'
import { runSkillAcquisition } from '../../skills/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import { textOf } from './emitter.ts'

export function skillAcquisition(params: CapabilityParams, { sessionId, signal }: DispatchContext) {
  const agentId = textOf(params.agent)
  const agentName = agentId ? getAgent(agentId)?.name : undefined
  return runSkillAcquisition(sessionId, String(params.query), agentName, {
    signal,
    listProposed,
    listExhausted,
  })
}
