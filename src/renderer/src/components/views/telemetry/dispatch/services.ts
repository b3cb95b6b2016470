import type { Agent, PlatformCatalogEntry } from '../../../../../../contract/index.ts'
import { computeGrantedProducts, productsByService } from '../../../../../../contract/platforms.ts'
import { isAccountNamed } from '../../../../../../contract/texts.ts'
import { DEFAULT_WS_ID } from '../../../../../../contract/workspace.ts'
import { isSystemAgent } from '../../../records/roster.ts'
import { startInService } from '../../../task/startInService.ts'
import { matchAgent } from './matchAgent.ts'
import type { Order } from './order.ts'

/** A service that can be used through one of the user's accounts. */
interface Service {
  /** The id of the account. */
  readonly id: string
  readonly platformId: string
  readonly name: string
}

/**
 * Starts a request that needs a connected service. Null if a model can answer it alone. If no agent was chosen, it goes
 * to one that may use the service; `agent` is the one who does it if none is needed.
 */
export async function sendToService(
  { agentId, text, providerId, model }: Order,
  likely: Agent,
  agents: readonly Agent[],
  projectId: string | null,
  ofProject: readonly string[] = [],
) {
  const chosen = agents.find(({ id }) => id === agentId)
  const candidates = chosen ? [chosen] : agents.filter(agent => !isSystemAgent(agent))
  if (candidates.length === 0) return null
  const connectedPlatforms = withoutClosed(await connectedServices(), candidates, text)
  if (connectedPlatforms.length === 0) return null
  const { route, method, platformId, platformCredentialId } = await window.tavik.trackB.routeTask({
    instruction: text,
    agentId: likely.id,
    otherIds: othersFor({ agentId, providerId }, agents, connectedPlatforms),
    providerId,
    model,
    connectedPlatforms,
  })
  const service = connectedPlatforms.find(
    each => each.id === platformCredentialId && each.platformId === platformId,
  )
  if (route === 'ai' || !service) return null

  const agent = agentIn(service, text, candidates, ofProject)
  if (agent) {
    return startInService({
      agentId: agent.id,
      platformId: service.platformId,
      platformCredentialId: service.id,
      instruction: text,
      projectId,
      providerId,
      model,
    })
  }
  // The request has only a word such as "invoice" in it, so it may be possible without the service.
  if (method !== 'ai') return null
  const who = chosen ? `${chosen.name} has no` : 'no agent has'
  const error = `This needs ${service.name}, and ${who} access to it. Give it under Settings → Agents → Edit → Platforms.`
  return { ok: false, error } as const
}

/**
 * Who else may get a request for which no agent was chosen: nobody knows yet whether it needs a service. Whoever chooses
 * a provider shows it that request.
 */
const othersFor = (
  { agentId, providerId }: Pick<Order, 'agentId' | 'providerId'>,
  agents: readonly Agent[],
  services: readonly Service[],
): string[] =>
  agentId || providerId
    ? []
    : agents.flatMap(agent =>
        !isSystemAgent(agent) && services.some(({ id }) => levelOf(agent, id)) ? agent.id : [],
      )

/** The same, before it is known which services there are. */
export const othersForText = async (order: Order, agents: readonly Agent[]): Promise<string[]> =>
  order.outputType === 'text' ? othersFor(order, agents, await connectedServices()) : []

const levelOf = ({ webPlatformPermissions }: Agent, id: string) =>
  webPlatformPermissions.find(({ credentialId }) => credentialId === id)?.accessLevel

/**
 * If the user has several accounts at a service, only those are left that an agent may use, or that the request names.
 */
function withoutClosed(services: readonly Service[], agents: readonly Agent[], text: string): Service[] {
  const isOpen = ({ id }: Service) => agents.some(agent => levelOf(agent, id))
  // Each server of the user's own is a service by itself.
  const placeOf = ({ id, platformId }: Service) => (platformId.startsWith('custom_') ? id : platformId)
  const open = new Set(services.filter(isOpen).map(placeOf))
  return services.filter(
    service => isOpen(service) || !open.has(placeOf(service)) || isAccountNamed(service, text),
  )
}

/**
 * The agent for a request at a service. Those who may also write come first, since it isn't known yet whether reading
 * is enough.
 */
function agentIn(
  { id }: Service,
  text: string,
  agents: readonly Agent[],
  ofProject: readonly string[],
): Agent | undefined {
  const permitted = agents.filter(agent => levelOf(agent, id))
  const writers = permitted.filter(agent => levelOf(agent, id) !== 'read')
  return matchAgent(text, writers.length > 0 ? writers : permitted, ofProject)
}

async function connectedServices(): Promise<Service[]> {
  const { list, catalog } = window.tavik.platforms
  const accounts = (await list(DEFAULT_WS_ID)).filter(({ hasCredentials }) => hasCredentials)
  if (accounts.length === 0) return []
  const catalogue = await catalog()
  return accounts.flatMap(({ id, platformId, alias, grantedScopes }) => {
    const entry = catalogue.find(each => each.id === platformId)
    if (!entry?.isSuite) return [{ id, platformId, name: alias }]
    return productsOf(entry, grantedScopes).map(service => ({
      id,
      ...service,
      name: `${service.name} of ${alias}`,
    }))
  })
}

/** The services of a suite with their products. */
function productsOf({ id, suiteApps = [], scopeProductMap }: PlatformCatalogEntry, grantedScopes: string) {
  const products = grantedScopes ? computeGrantedProducts(grantedScopes, scopeProductMap) : suiteApps
  return productsByService(id, products).map(([platformId, name]) => ({ platformId, name }))
}
