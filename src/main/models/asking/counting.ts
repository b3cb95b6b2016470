import { getChiefConfig } from '../../frame/settings/index.ts'
import { addTokensUsed } from '../../records/agents/index.ts'
import type { ProviderAdapter, Usage } from './adapters/index.ts'
import { providerRegistry } from './registry.ts'

type Owner = { readonly id?: string } | null

/**
 * Counts what a vendor reports for the agent whose work it was, and for the chief what is nobody else's. An answer isn't
 * lost because it can't be counted.
 */
export function countUse(agent: Owner, usage: Usage | null): void {
  const id = agent?.id ?? getChiefConfig().agentId
  try {
    addTokensUsed(id || null, usage && usage.inputTokens + usage.outputTokens)
  } catch (error) {
    console.warn('[models] An answer was not counted:', error)
  }
}

/**
 * The same provider, with all that it is asked counted for one agent. Each request goes to the provider as the user has
 * it by then.
 */
export function countedFor(agent: Owner, provider: ProviderAdapter): ProviderAdapter {
  const count = (usage: Usage | null) => countUse(agent, usage)
  const current = () => providerRegistry.get(provider.id) ?? provider
  return {
    ...provider,
    chat(request, signal) {
      const onUsage = (usage: Usage | null) => {
        count(usage)
        request.onUsage?.(usage)
      }
      return current().chat({ ...request, onUsage }, signal)
    },
    selectTool:
      provider.selectTool &&
      (async (tools, instruction, model, signal) =>
        (await current().selectTool?.(tools, instruction, model, signal, count)) ?? null),
  }
}
