import type { Agent, PlatformCatalogEntry } from '../../../../../../contract/index.ts'
import { computeGrantedProducts, serviceOfProduct } from '../../../../../../contract/platforms.ts'
import { isAccountNamed } from '../../../../../../contract/texts.ts'
import { DEFAULT_WS_ID } from '../../../../../../contract/workspace.ts'
import { isSystemAgent } from '../../../records/roster.ts'
import { startInService } from '../../../task/startInService.ts'
import { matchAgent } from './matchAgent.ts'
import type { Order } from './order.ts'

/** A service that one of the user's accounts opens. */
interface Service {
  /** The account's id. */
  readonly id: string
  readonly platformId: string
  readonly name: string
}

/**
 * Starts a request that needs a connected service; null for all that a model can answer by itself. Without a chosen agent
 * it is one that may act there; `agent` is who does it if no service is needed.
 */
export async function sendToService(
  { agentId, text, providerId }: Order,
  { id: likelyId }: Agent,
  agents: readonly Agent[],
  projectId: string | null,
) {
  const chosen = agents.find(({ id }) => id === agentId)
  const candidates = chosen ? [chosen] : agents.filter(agent => !isSystemAgent(agent))
  if (candidates.length === 0) return null
  const connectedPlatforms = withoutClosed(await connectedServices(), candidates, text)
  if (connectedPlatforms.length === 0) return null
  const { route, method, platformId, platformCredentialId } = await window.tavik.trackB.routeTask({
    instruction: text,
    agentId: likelyId,
    providerId,
    connectedPlatforms,
  })
  const service = connectedPlatforms.find(
    each => each.id === platformCredentialId && each.platformId === platformId,
  )
  if (route === 'ai' || !service) return null

  const agent = agentIn(service, text, candidates)
  if (agent) {
    return startInService({
      agentId: agent.id,
      platformId: service.platformId,
      platformCredentialId: service.id,
      instruction: text,
      projectId,
      providerId,
    })
  }
  // A single word such as "invoice" doesn't say that it can't be done without the service.
  if (method !== 'ai') return null
  const who = chosen ? `${chosen.name} has no` : 'no agent has'
  const error = `This needs ${service.name}, and ${who} access to it. Give it under Settings → Agents → Edit → Platforms.`
  return { ok: false, error } as const
}

const levelOf = ({ webPlatformPermissions }: Agent, id: string) =>
  webPlatformPermissions.find(({ credentialId }) => credentialId === id)?.accessLevel

/** Of several accounts at a service, only those count that one of the agents may use, if there are any, or that are named. */
function withoutClosed(services: readonly Service[], agents: readonly Agent[], text: string): Service[] {
  const isOpen = ({ id }: Service) => agents.some(agent => levelOf(agent, id))
  const open = new Set(services.filter(isOpen).map(({ platformId }) => platformId))
  return services.filter(
    service => isOpen(service) || !open.has(service.platformId) || isAccountNamed(service.name, text),
  )
}

/** Nobody knows yet whether it will only be read, so whoever may write comes first. */
function agentIn({ id }: Service, text: string, agents: readonly Agent[]): Agent | undefined {
  const permitted = agents.filter(agent => levelOf(agent, id))
  const writers = permitted.filter(agent => levelOf(agent, id) !== 'read')
  return matchAgent(text, writers.length > 0 ? writers : permitted)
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

/** Some products share a service. */
function productsOf({ id, suiteApps = [], scopeProductMap }: PlatformCatalogEntry, grantedScopes: string) {
  const products = grantedScopes ? computeGrantedProducts(grantedScopes, scopeProductMap) : suiteApps
  const services = Map.groupBy(products, product => serviceOfProduct(id, product))
  return [...services].map(([platformId, names]) => ({ platformId, name: names.join(', ') }))
}
