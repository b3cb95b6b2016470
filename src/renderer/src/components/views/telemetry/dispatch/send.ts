import type { Agent, ProviderConfig, VendorTool } from '../../../../../../contract/index.ts'
import { DEFAULT_WS_ID } from '../../../../../../contract/workspace.ts'
import { classifyArtifactPath } from '../../../artifact/artifactPath.ts'
import { isLocalVendor } from '../../../providers/vendors.ts'
import { isSystemAgent } from '../../../records/roster.ts'
import { draftMedia, startMedia } from '../../../task/startMedia.ts'
import { startTask } from '../../../task/startTask.ts'
import { matchAgent } from './matchAgent.ts'
import type { Order } from './order.ts'

const refusal = (error: string) => ({ ok: false, error }) as const

/**
 * Hands a request to an agent. Only the chosen output type makes it one for media. Connected services take no
 * requests yet; all of them go to agents.
 */
export async function send(order: Order, projectId: string | null, asDraft = false) {
  const { text, outputType } = order
  if (!text.trim()) return refusal('Write what is to be done first.')
  const agent = agentFor(order, await window.tavik.agents.list(DEFAULT_WS_ID))
  if (!agent) return refusal('There is no agent to do this yet. Hire one at the left, then send it again.')

  if (outputType !== 'text') {
    const details = outputType === 'video' ? await videoOf(order, projectId) : {}
    const request = { agentId: agent.id, instruction: text, projectId, ...details }
    return asDraft ? draftMedia({ ...request, outputType }) : startMedia(outputType, request)
  }

  const provider = providerFor(order, agent, await usableProviders())
  if (!provider) {
    return refusal('No model provider is ready for this. Look at Settings → Providers, then send it again.')
  }
  const model = await modelFor(order, provider)
  if (!model)
    return refusal(`${provider.name} offers no model. Install one there, or choose another provider.`)
  return startTask({ agent, text, providerId: provider.id, model, tools: toolsOf(agent), projectId })
}

/** Without a choice the agent of the workforce that fits best; system agents have work of their own. */
export const agentFor = ({ agentId, text }: Order, agents: readonly Agent[]): Agent | undefined =>
  agentId
    ? agents.find(({ id }) => id === agentId)
    : matchAgent(
        text,
        agents.filter(agent => !isSystemAgent(agent)),
      )

/** Without a choice the first that the agent is allowed, or else the first of all. */
export function providerFor(
  { providerId }: Order,
  agent: Agent | undefined,
  usable: readonly ProviderConfig[],
): ProviderConfig | undefined {
  if (providerId) return usable.find(({ id }) => id === providerId)
  return usable.find(({ id }) => agent?.aiPermissions.allowedProviderIds.includes(id)) ?? usable[0]
}

/** In the user's order: switched on, and with the key that the vendor asks for. */
export async function usableProviders(): Promise<ProviderConfig[]> {
  const { list, hasKey } = window.tavik.providers
  const enabled = (await list()).filter(provider => provider.enabled)
  const ready = await Promise.all(enabled.map(({ id, vendor }) => isLocalVendor(vendor) || hasKey(id)))
  return enabled.filter((_, index) => ready[index])
}

/** A provider on this computer often has no default: what is installed there counts. */
const modelFor = async (
  { model }: Order,
  { id, defaultModel }: ProviderConfig,
): Promise<string | undefined> =>
  model || defaultModel || (await window.tavik.providers.listModels(id))[0]?.id

/** Vendors without a search of their own overlook it. */
const toolsOf = ({ aiPermissions }: Agent): VendorTool[] | undefined =>
  aiPermissions.allowedTools.includes('web_search')
    ? [{ type: 'web_search_20250305', name: 'web_search' }]
    : undefined

/** Length, shape and the picture to be moved, as far as the request speaks of them. */
async function videoOf({ text }: Order, projectId: string | null) {
  const { trackB, workspaceFs } = window.tavik
  const recent = await workspaceFs.listArtifactsScoped(projectId, 50)
  const recentImageArtifacts = recent.filter(({ filePath }) => classifyArtifactPath(filePath) === 'image')
  const intent = await trackB.detectVideoIntent({ text, recentImageArtifacts })
  if (!intent) return {}
  const { sourceImagePath, durationSeconds, aspectRatio } = intent
  return { sourceImagePath, durationSeconds, aspectRatio }
}
