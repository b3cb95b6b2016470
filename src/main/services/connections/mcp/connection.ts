import { ExplainedError } from '../../../frame/errors/index.ts'
import { HttpError, isNear } from '../../../frame/http/index.ts'
import { getValidAccessToken, isExpiring, isRenewable, tokenIn } from '../accessToken.ts'
import { getPlatformCredential, updateMcpVerified, updatePlatformValidity } from '../credentials.ts'
import { getMcpEndpoint, setMcpTierConfirmed, upsertMcpEndpoint } from '../endpoints.ts'
import { TokenRefused } from '../oauth/tokens.ts'
import {
  getPlatformCredentialData,
  mergePlatformCredentialData,
  type PlatformCredentialData,
} from '../secrets.ts'
import { isSuite, isSuiteHost } from '../suiteSignIn.ts'
import { catalogueAddress, resolveMcpEndpointUrl, type ServerOfConnection, serverUrl } from './address.ts'
import type { McpAuth } from './client.ts'
import { KeyRefused, KeyWithheld, OAuthRequiredError } from './failures.ts'

type Request<T> = (url: URL, auth: McpAuth) => Promise<T>

/**
 * Sends a request as the connection's user. If the server refuses the sign-in, it is renewed once. If only the user can
 * renew it, the server is marked as unverified.
 */
export async function asUser<T>(server: ServerOfConnection, request: Request<T>): Promise<T> {
  const { host } = serverUrl(server)
  try {
    return await withToken(server, request)
  } catch (error) {
    // What an address says late holds for no other one that the user has entered meanwhile.
    if (URL.parse(resolveMcpEndpointUrl(server) ?? '')?.host !== host) throw error
    const isNamed = getPlatformCredential(server.credentialId)?.platformId !== server.productId
    if (isKeyRefused(server, error)) {
      // The server itself counts as verified: with a new key, errands there go on. The account's own can still take this one.
      if (!isNamed) updatePlatformValidity(server.credentialId, false)
      throw new KeyRefused(serverUrl(server), { cause: error })
    }
    if (!(error instanceof OAuthRequiredError)) throw error
    noteDemand(server, error)
    const isWithheld = isNamed && tokenIn(secretsOf(server)) && !tokenFor(server)
    throw isWithheld ? new KeyWithheld(serverUrl(server), { cause: error }) : error
  }
}

/** Whether a server refuses a key that has worked there. Some ask for a sign-in then, though the user has none. */
function isKeyRefused(server: ServerOfConnection, error: unknown): boolean {
  const { credentialId, productId } = server
  const [{ cause }, secrets] = [Object(error), secretsOf(server)]
  const isUnknown =
    error instanceof OAuthRequiredError
      ? !error.wantsMore
      : [error, cause].some(each => each instanceof HttpError && each.status === 401)
  // All sign-ins have an access token.
  const isKey = !secrets.accessToken && tokenFor(server) !== undefined
  const { mcpVerified, mcpVerifiedAt, toolCount = null } = getMcpEndpoint(credentialId, productId) ?? {}
  // One that was only used, and never verified, can take the key for some of its tools alone.
  return isUnknown && isKey && Boolean(mcpVerified || (mcpVerifiedAt && toolCount !== null))
}

async function withToken<T>(server: ServerOfConnection, request: Request<T>): Promise<T> {
  const { url, token } = await signedIn(server)
  try {
    const answer = await request(url, authAt(url, token))
    noteKeyWorks(server, url, token)
    return answer
  } catch (error) {
    const secrets = secretsOf(server)
    if (!(error instanceof OAuthRequiredError) || error.wantsMore || !isRenewable(secrets)) throw error
    // Another request may have renewed the sign-in already.
    const renewed = await signedIn(server, secrets.accessToken === token)
    return request(renewed.url, authAt(renewed.url, renewed.token))
  }
}

interface SignedIn {
  readonly url: URL
  /** Missing if the server needs no sign-in. */
  readonly token?: string
}

async function signedIn(server: ServerOfConnection, forceRefresh = false): Promise<SignedIn> {
  const secrets = secretsOf(server)
  const url = serverUrl(server, secrets)
  const token = tokenFor(server)
  if (!token) return { url }
  if (!forceRefresh && !(secrets.refreshToken && isExpiring(secrets))) return { url, token }
  try {
    const renewed = await getValidAccessToken(server.credentialId, forceRefresh)
    // The address is read again, since the token may be a part of it.
    return { url: serverUrl(server), token: renewed }
  } catch (cause) {
    if (cause instanceof TokenRefused && isRenewable(secrets))
      throw new OAuthRequiredError(url, '', { cause })
    const reason = cause instanceof ExplainedError ? cause.sentence : 'The application log says why.'
    throw new ExplainedError(`Token refresh failed: ${reason}`, undefined, { cause })
  }
}

/** The key or sign-in by which a server knows the user. One that is for another server isn't given away: it could be used there. */
function tokenFor(server: ServerOfConnection): string | undefined {
  const secrets = secretsOf(server)
  const token = tokenIn(secrets)
  return token && isMeantFor(server, secrets) ? token : undefined
}

function isMeantFor(server: ServerOfConnection, secrets: PlatformCredentialData): boolean {
  const { credentialId } = server
  const { oauthResource, keyHost } = secrets
  const { host, hostname } = serverUrl(server, secrets)
  if (oauthResource !== undefined) return URL.parse(oauthResource)?.host === host
  if (isNear(hostname)) return true
  const productId = getPlatformCredential(credentialId)?.platformId ?? ''
  if (isSuite(productId)) return isSuiteHost(productId, hostname)
  const own = resolveMcpEndpointUrl({ credentialId, productId }, secrets) ?? ''
  return hostname === (keyHost || URL.parse(own)?.hostname)
}

/** From now on, a key stays with the first of the connection's own servers that takes it. */
function noteKeyWorks(server: ServerOfConnection, { hostname }: URL, token?: string): void {
  const { credentialId, productId } = server
  const secrets = secretsOf(server)
  // A public address stays with its service, whatever it is.
  const isPublic = URL.parse(catalogueAddress(productId) ?? '')?.hostname === hostname
  const isOwn = getPlatformCredential(credentialId)?.platformId === productId && !isPublic
  // The user can have entered another key meanwhile.
  if (!token || token !== tokenIn(secrets) || !isOwn || secrets.keyHost || secrets.oauthResource) return
  try {
    mergePlatformCredentialData(credentialId, { keyHost: hostname })
  } catch (error) {
    // What the server has done counts all the same.
    console.warn('[Connections] Where a key works was not stored:', error)
  }
}

const authAt = ({ href }: URL, token?: string): McpAuth =>
  token && !href.includes(token) ? { type: 'bearer', token } : { type: 'url-embedded' }

const secretsOf = ({ credentialId }: ServerOfConnection): PlatformCredentialData =>
  getPlatformCredentialData(credentialId) ?? {}

/** Stores whether a server has answered, and how many tools it has. Its address isn't changed. */
export function noteServer({ credentialId, productId }: ServerOfConnection, toolCount: number | null): void {
  const credential = getPlatformCredential(credentialId)
  // The connection was removed while its server was being asked.
  if (!credential) return
  const works = toolCount !== null
  if (works) setMcpTierConfirmed(credentialId, productId, 'unknown')
  const address = getMcpEndpoint(credentialId, productId)?.mcpServerUrl ?? catalogueAddress(productId) ?? ''
  upsertMcpEndpoint(credentialId, productId, address, works, toolCount)
  if (credential.platformId !== productId) return
  updateMcpVerified(credentialId, works)
  if (credential.authType === 'mcp') updatePlatformValidity(credentialId, works)
}

/**
 * Stores what a server wants the user to consent to. If it asks for a sign-in for the first time, that is no failure.
 */
function noteDemand(server: ServerOfConnection, { wantsMore, scope }: OAuthRequiredError): void {
  const { credentialId, productId } = server
  const hadSignIn = tokenFor(server)
  if (hadSignIn || getMcpEndpoint(credentialId, productId)?.mcpVerified) noteServer(server, null)
  // A server of somebody else has no say in what the user consents to here.
  const isAsked = hadSignIn || getPlatformCredential(credentialId)?.platformId === productId
  if (isAsked && wantsMore && scope) mergePlatformCredentialData(credentialId, { neededScopes: scope })
}
