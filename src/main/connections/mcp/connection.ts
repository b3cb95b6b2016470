import { ExplainedError } from '../../errors/index.ts'
import { getValidAccessToken, isRenewable, tokenIn } from '../accessToken.ts'
import { getPlatformCredential, updateMcpVerified, updatePlatformValidity } from '../credentials.ts'
import { getMcpEndpoint, upsertMcpEndpoint } from '../endpoints.ts'
import { TokenRefused } from '../oauth/tokens.ts'
import { getPlatformCredentialData, mergePlatformCredentialData } from '../secrets.ts'
import { catalogueAddress, type ServerOfConnection, serverUrl } from './address.ts'
import type { McpAuth } from './client.ts'
import { OAuthRequiredError } from './failures.ts'

type Request<T> = (url: URL, auth: McpAuth) => Promise<T>

/**
 * Sends a request as the connection's user. If the server no longer takes the sign-in, it is renewed once. Where only
 * the user can renew it, the server counts as unverified from then on.
 */
export async function asUser<T>(server: ServerOfConnection, request: Request<T>): Promise<T> {
  try {
    return await withToken(server, request)
  } catch (error) {
    if (error instanceof OAuthRequiredError) noteDemand(server, error)
    throw error
  }
}

async function withToken<T>(server: ServerOfConnection, request: Request<T>): Promise<T> {
  const { credentialId: id } = server
  const token = await freshToken(server)
  try {
    return await request(...addressed(server, token))
  } catch (error) {
    const secrets = getPlatformCredentialData(id) ?? {}
    if (!(error instanceof OAuthRequiredError) || error.wantsMore || !isRenewable(secrets)) throw error
    // Another request may have renewed it in the meantime.
    return request(...addressed(server, await freshToken(server, secrets.accessToken === token)))
  }
}

/** Nothing for a server that knows its user by its address, or takes anybody. */
async function freshToken(server: ServerOfConnection, forceRefresh = false): Promise<string | undefined> {
  const secrets = getPlatformCredentialData(server.credentialId) ?? {}
  if (!tokenIn(secrets)) return undefined
  try {
    return await getValidAccessToken(server.credentialId, forceRefresh)
  } catch (cause) {
    if (cause instanceof TokenRefused && isRenewable(secrets)) {
      throw new OAuthRequiredError(serverUrl(server), '', { cause })
    }
    const reason = cause instanceof ExplainedError ? cause.sentence : 'The application log says why.'
    throw new ExplainedError(`Token refresh failed: ${reason}`, undefined, { cause })
  }
}

function addressed(server: ServerOfConnection, token: string | undefined): [URL, McpAuth] {
  const url = serverUrl(server)
  const isSent = token && !url.href.includes(token)
  return [url, isSent ? { type: 'bearer', token } : { type: 'url-embedded' }]
}

/** Keeps whether the server answered, and with how many tools. Its address stays as it is. */
export function noteServer({ credentialId, productId }: ServerOfConnection, toolCount: number | null): void {
  const works = toolCount !== null
  const address = getMcpEndpoint(credentialId, productId)?.mcpServerUrl ?? catalogueAddress(productId) ?? ''
  upsertMcpEndpoint(credentialId, productId, address, works, toolCount)
  const credential = getPlatformCredential(credentialId)
  if (credential?.platformId !== productId) return
  updateMcpVerified(credentialId, works)
  if (credential.authType === 'mcp') updatePlatformValidity(credentialId, works)
}

/** A server that has only said, for the first time, that it wants a sign-in has not failed. */
function noteDemand(server: ServerOfConnection, { wantsMore, scope }: OAuthRequiredError): void {
  const { credentialId, productId } = server
  const hadSignIn = tokenIn(getPlatformCredentialData(credentialId) ?? {})
  if (hadSignIn || getMcpEndpoint(credentialId, productId)?.mcpVerified) noteServer(server, null)
  if (wantsMore && scope) mergePlatformCredentialData(credentialId, { neededScopes: scope })
}
