import type { Agent, ProviderConfig, ProviderVendor } from '../../../../../../contract/index.ts'
import { MAKING, MEDIA_MODELS } from '../../../../../../contract/vendors.ts'
import { DEFAULT_WS_ID } from '../../../../../../contract/workspace.ts'
import { isSystemAgent } from '../../../records/roster.ts'
import { draftMedia, startMedia } from '../../../task/startMedia.ts'
import { startTask } from '../../../task/startTask.ts'
import { matchAgent } from './matchAgent.ts'
import type { Order, OutputType } from './order.ts'
import { sendToService } from './services.ts'

const refusal = (error: string) => ({ ok: false, error }) as const

export const NOTHING_WRITTEN = refusal('Write what is to be done first.')

/** Gives a request to an agent. It is only a request for media if that was chosen. */
export async function dispatchRequest(order: Order, projectId: string | null, asDraft = false) {
  const { text, outputType, providerId, model } = order
  if (!text.trim()) return NOTHING_WRITTEN
  const deleted = await ofDeleted(order)
  if (deleted) return deleted
  const agents = await window.tavik.agents.list(DEFAULT_WS_ID)
  const ofProject = await agentsOf(projectId)
  const agent = agentForRequest(order, agents, ofProject)
  if (!agent) return refusal('There is no agent to do this yet. Hire one at the left, then send it again.')
  const inService = outputType === 'text' && (await sendToService(order, agent, agents, projectId, ofProject))
  if (inService) return inService

  if (outputType !== 'text') {
    const request = { agentId: agent.id, instruction: text, projectId, providerId }
    return asDraft ? draftMedia({ ...request, outputType }) : startMedia(outputType, request)
  }

  const ready = await window.tavik.system.testDispatch(agent.id, providerId)
  return ready.ok ? startTask({ agent, text, providerId, model, projectId }) : ready
}

/** Refuses a request for an agent that was deleted. Another one may work with a provider that it isn't meant for. */
export async function ofDeleted({ text, agentId }: Pick<Order, 'agentId' | 'text'>) {
  const name = await window.tavik.agents.findGone(text, agentId)
  return name === null ? null : refusal(`There is no ${name}. Choose another agent for this, then try again.`)
}

/**
 * The chosen agent, or else the one that fits the request best. System agents aren't considered, since they have their
 * own work.
 */
export const agentForRequest = (
  { agentId, text }: Pick<Order, 'agentId' | 'text'>,
  agents: readonly Agent[],
  ofProject: readonly string[],
): Agent | undefined =>
  agentId
    ? agents.find(({ id }) => id === agentId)
    : matchAgent(
        text,
        agents.filter(agent => !isSystemAgent(agent)),
        ofProject,
      )

/** The ids of those who work on a project. */
export const agentsOf = async (projectId: string | null): Promise<readonly string[]> =>
  projectId ? window.tavik.projects.getProjectAgents(projectId) : []

/** The providers that an agent may use. If its list is empty, it may use all. */
export function allowedTo(
  agent: Agent | undefined,
  providers: readonly ProviderConfig[],
): readonly ProviderConfig[] {
  const allowed = agent?.aiPermissions.allowedProviderIds ?? []
  return allowed.length > 0 ? providers.filter(({ id }) => allowed.includes(id)) : providers
}

export const canMake = (vendor: ProviderVendor, type: OutputType): boolean =>
  type === 'text' || vendor in MEDIA_MODELS[MAKING[type]]

/** The provider whose models can be chosen. If none was chosen, it is the one that the application will use. */
export function providerFor(
  { providerId }: Order,
  agent: Agent | undefined,
  usable: readonly ProviderConfig[],
): ProviderConfig | undefined {
  const offered = allowedTo(agent, usable)
  return providerId ? offered.find(({ id }) => id === providerId) : offered[0]
}

/** The providers that are switched on and have the key that they need, in the user's order. */
export async function usableProviders(): Promise<ProviderConfig[]> {
  const { list, hasKey } = window.tavik.providers
  const enabled = (await list()).filter(provider => provider.enabled)
  const ready = await Promise.all(enabled.map(({ id, type }) => type === 'local' || hasKey(id)))
  return enabled.filter((_, index) => ready[index])
}
