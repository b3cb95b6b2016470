import type { EnhanceRequest } from '../../../contract/index.ts'
import { getAgent } from '../../records/agents/index.ts'
import type { Whose } from '../asking/index.ts'

/** Whose work a request is, or may become: none of them may be kept from the provider that reads it. */
export const whoseRequest = ({
  agentId,
  otherIds = [],
  providerId,
  model,
}: Pick<EnhanceRequest, 'agentId' | 'otherIds' | 'providerId' | 'model'>): Whose => ({
  agent: agentId ? getAgent(agentId) : null,
  shows: otherIds.flatMap(id => getAgent(id) ?? []),
  providerId,
  model,
})
