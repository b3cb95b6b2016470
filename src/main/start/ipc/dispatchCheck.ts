/*
 * Looks the agent up, lets `chooseProvider` pick as it would for a text request, and answers with
 * what was found. Either step can throw, and the caller then gets `ok: false` with the sentence of
 * the error instead of these fields.
 */
import { ExplainedError } from '../../frame/errors/index.ts'
import { handleOk } from '../../frame/messages/index.ts'
import { chooseProvider } from '../../models/asking/index.ts'
import { getAgent } from '../../records/agents/index.ts'

/** Tells what would work for an agent, without asking a model. */
export function registerDispatchCheckHandler(): void {
  handleOk('system:testDispatch', (agentId, providerId) => {
    const agent = getAgent(agentId)
    if (!agent) throw new ExplainedError(`Agent ${agentId} not found`)
    const { adapter } = chooseProvider('text', { caller: 'system:testDispatch', agent, providerId })
    return {
      agentName: agent.name,
      agentStatus: agent.status,
      systemPrompt: `${agent.systemPrompt.slice(0, 80)}…`,
      providerName: adapter.name,
      providerVendor: adapter.vendor,
      allowedTools: [...agent.aiPermissions.allowedTools],
    }
  })
}
