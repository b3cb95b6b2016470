import type { McpEndpoint } from '../../../../contract/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { getPlatformById } from '../catalogue.ts'
import { getPlatformCredential } from '../credentials.ts'
import { getMcpEndpoint } from '../endpoints.ts'
import { getPlatformCredentialData, type PlatformCredentialData } from '../secrets.ts'

/** One of a connection's MCP servers. The product id of its own server is that of its platform. */
export type ServerOfConnection = Pick<McpEndpoint, 'credentialId' | 'productId'>

/** The public address of a service's server. "local" means that it has none, since it runs on the user's machine. */
export function catalogueAddress(productId: string): string | undefined {
  const address = getPlatformById(productId)?.mcpServerUrl
  return address === 'local' ? undefined : address
}

/**
 * The address of a server. One that the user has entered comes before that of the catalogue, and one for the product
 * before one for the connection.
 */
export function resolveMcpEndpointUrl(
  { credentialId, productId }: ServerOfConnection,
  secrets = getPlatformCredentialData(credentialId),
): string | null {
  const ofProduct = catalogueAddress(productId)
  return (
    secrets?.namedMcpServerUrls?.[productId] ||
    // Earlier versions stored the user's own addresses in the database.
    (!ofProduct && getMcpEndpoint(credentialId, productId)?.mcpServerUrl) ||
    secrets?.mcpServerUrl ||
    getPlatformCredential(credentialId)?.mcpServerUrl ||
    ofProduct ||
    catalogueAddress(getPlatformCredential(credentialId)?.platformId ?? '') ||
    null
  )
}

/** As `resolveMcpEndpointUrl`, but fails if there is no address. */
export function serverUrl(server: ServerOfConnection, secrets?: PlatformCredentialData | null): URL {
  const address = resolveMcpEndpointUrl(server, secrets)
  if (!address) throw new ExplainedError('No MCP server URL configured for this product')
  return asServerUrl(address)
}

export function asServerUrl(address: string): URL {
  const url = URL.parse(address.trim())
  if (url && ['http:', 'https:'].includes(url.protocol)) return url
  throw new ExplainedError('This is no address of an MCP server. One begins with https:// or http://.')
}
