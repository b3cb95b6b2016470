import type { GeneratorContext, PlatformCredential } from '../../../contract/index.ts'
import { computeGrantedProducts, serviceOfProduct } from '../../../contract/platforms.ts'
import { messageOf } from '../../frame/errors/index.ts'
import { getPlatformById } from './catalogue.ts'
import { listNamedConnections, listPlatformCredentials } from './credentials.ts'
import { getMcpEndpointsForCredential } from './endpoints.ts'
import { isKeyed } from './keyed.ts'
import { listTools } from './mcp/client.ts'
import { asUser } from './mcp/connection.ts'
import { listRestActions } from './rest/actions.ts'
import { getPlatformCredentialData } from './secrets.ts'

type Usable = GeneratorContext['platforms'][number]
type Tool = Usable['tools'][number]
type NamedConnection = ReturnType<typeof listNamedConnections>[number]

/** The connections that work, with what workflows can do with each. */
export async function listUsableConnections(workspaceId: string): Promise<Usable[]> {
  const usable = await Promise.all(listWorking(workspaceId).map(usableOf))
  return usable.filter(
    ({ credentialId, platformId, tools }) =>
      tools.length > 0 || isKeyed(platformId) || verifiedServersOf(credentialId).length > 0,
  )
}

const listWorking = (workspaceId: string) =>
  listNamedConnections(workspaceId).filter(
    ({ hasCredentials, isValid }) => hasCredentials && isValid !== false,
  )

/**
 * The accounts at a suite that let the application use one of its products, the earliest first. Accounts whose sign-in
 * has ended are included, so callers can tell the user if they leave one out.
 */
export const listConnectionsTo = (
  workspaceId: string,
  suite: string,
  product: string,
): PlatformCredential[] =>
  listPlatformCredentials(workspaceId).filter(
    ({ id, platformId, hasCredentials }) =>
      hasCredentials && platformId === suite && productsOf(id, platformId)?.includes(product),
  )

const verifiedServersOf = (id: string) =>
  getMcpEndpointsForCredential(id).filter(({ mcpVerified }) => mcpVerified)

async function usableOf({ id, platformId, platformName: usual, name }: NamedConnection): Promise<Usable> {
  // If there are several accounts, one can only choose if their names tell whose they are.
  const platformName = name === platformId ? usual : name
  const suiteApps = productsOf(id, platformId)
  const services = suiteApps?.map(product => ({
    product,
    service: serviceOfProduct(platformId, product),
  })) ?? [{ product: null, service: platformId }]
  const lists = await Promise.all([
    ...verifiedServersOf(id).map(server => listed(platformName, null, () => asUser(server, listTools))),
    ...services.map(({ product, service }) => listed(platformName, product, () => listRestActions(service))),
  ])
  // The same action is offered only once. The connection's own server comes first, then the products in their order.
  const tools = new Map<string, Tool>()
  for (const tool of lists.flat()) if (!tools.has(tool.name)) tools.set(tool.name, tool)
  return { credentialId: id, platformId, platformName, suiteApps, tools: [...tools.values()] }
}

/** The products of a suite that the user has let the application use. If that isn't known, all of them. */
function productsOf(id: string, platformId: string): readonly string[] | null {
  const { suiteApps, scopeProductMap } = getPlatformById(platformId) ?? {}
  const scopes = getPlatformCredentialData(id)?.grantedScopes
  return (scopes ? suiteApps && computeGrantedProducts(scopes, scopeProductMap) : suiteApps) ?? null
}

/** The actions of one service. If it doesn't answer, the list is empty, so that the others can still be offered. */
async function listed(
  platformName: string,
  product: string | null,
  list: () => Promise<readonly { name: string; description?: string }[]>,
): Promise<Tool[]> {
  try {
    return (await list()).map(({ name, description = '' }) => ({ name, description, product }))
  } catch (error) {
    console.warn(`[buildGeneratorContext] Tool list failed for ${platformName}:`, messageOf(error))
    return []
  }
}
