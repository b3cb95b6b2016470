import { ExplainedError } from '../../frame/errors/index.ts'
import { HttpError } from '../../frame/http/index.ts'
import { getPlatformCredential, updatePlatformValidity } from './credentials.ts'
import { expiryOf, requestTokens, type TokenAnswer, TokenRefused } from './oauth/tokens.ts'
import {
  getPlatformCredentialData,
  mergePlatformCredentialData,
  type PlatformCredentialData,
} from './secrets.ts'
import { isSuite, refreshSuiteTokens } from './suiteSignIn.ts'

/** A token with less time left is replaced before it is used. */
const EXPIRING_MS = 300_000

export const isExpiring = ({ expiresAt = '' }: PlatformCredentialData): boolean =>
  !(Date.parse(expiresAt) - Date.now() >= EXPIRING_MS)

const SIGN_IN = 'This connection has no sign-in that works. Sign in again under Settings → Connections.'

/** A token for a connection to any service. If it ends soon, it is refreshed first. */
export async function getValidAccessToken(id: string, forceRefresh = false): Promise<string> {
  const platformId = getPlatformCredential(id)?.platformId ?? 'unknown'
  const data = getPlatformCredentialData(id) ?? {}
  if (isSuite(platformId)) {
    if (!data.accessToken) throw new TokenRefused('No access token stored', SIGN_IN)
    if (!forceRefresh && !isExpiring(data)) return data.accessToken
    return refreshOnce(id, () => refreshSuite(platformId, data))
  }
  if (isRenewable(data)) {
    if (!forceRefresh && data.accessToken && !isExpiring(data)) return data.accessToken
    return refreshOnce(id, () => refreshServerSignIn(data))
  }
  const token = tokenIn(data)
  if (!token) {
    throw new TokenRefused(`No usable token for credential ${id} (platformId=${platformId})`, SIGN_IN)
  }
  return token
}

/**
 * Sends a request with a connection's token. If the service refuses the token, it is renewed once. If only the user can
 * renew it, the connection is marked as not working, until it works again.
 */
export async function withServiceToken<T>(id: string, request: (token: string) => Promise<T>): Promise<T> {
  const answer = await askWithToken(id, request)
  const { isValid, authType } = getPlatformCredential(id) ?? {}
  if (isValid === false && authType !== 'mcp') updatePlatformValidity(id, true)
  return answer
}

async function askWithToken<T>(id: string, request: (token: string) => Promise<T>): Promise<T> {
  const isRefused = (error: unknown) =>
    error instanceof TokenRefused || (error instanceof HttpError && error.status === 401)
  try {
    const token = await getServiceToken(id)
    try {
      return await request(token)
    } catch (error) {
      if (!isRefused(error) || !isSuite(getPlatformCredential(id)?.platformId ?? '')) throw error
      return await request(await getValidAccessToken(id, true))
    }
  } catch (error) {
    if (isRefused(error)) updatePlatformValidity(id, false)
    throw error instanceof TokenRefused ? new HttpError(error.sentence, 401, '', { cause: error }) : error
  }
}

/** Whether a service is reached only through its MCP server: the user has connected that, and given no key of the service. */
export function isOnlyOnServer(id: string): boolean {
  const { tokenEndpoint, accessToken, ...keys } = getPlatformCredentialData(id) ?? {}
  const key = tokenIn(keys) ?? (tokenEndpoint ? undefined : accessToken)
  return getPlatformCredential(id)?.authType === 'mcp' && !key
}

/**
 * As `getValidAccessToken`, but without the token of a sign-in to the service's MCP server, which counts only there.
 */
async function getServiceToken(id: string): Promise<string> {
  const { tokenEndpoint, accessToken, ...keys } = getPlatformCredentialData(id) ?? {}
  if (!tokenEndpoint || isSuite(getPlatformCredential(id)?.platformId ?? '')) return getValidAccessToken(id)
  const key = tokenIn(keys)
  if (key) return key
  throw new ExplainedError(
    `No usable token for credential ${id}`,
    'Without its MCP server, this service wants a key. Enter one under “Configure” in Settings → Connections.',
  )
}

/** Where a connection has what the user enters for it. An earlier one can lie in another field. */
const OWN_FIELD: Readonly<Record<string, 'apiKey' | 'token' | 'gatewayToken' | undefined>> = {
  api_key: 'apiKey',
  bearer_token: 'token',
  gateway_token: 'gatewayToken',
}

/** The token or key of a connection that has no sign-in to renew. */
export const tokenIn = (data: PlatformCredentialData): string | undefined =>
  data[OWN_FIELD[data.authType ?? ''] ?? 'accessToken'] ??
  data.accessToken ??
  data.apiKey ??
  data.token ??
  data.gatewayToken ??
  data.mcpApiKey

type Renewable = PlatformCredentialData & { readonly tokenEndpoint: string; readonly refreshToken: string }

/** Whether this is a sign-in to an MCP server that gives new tokens without asking the user. */
export const isRenewable = (data: PlatformCredentialData): data is Renewable =>
  Boolean(data.tokenEndpoint && data.refreshToken)

function refreshServerSignIn(data: Renewable): Promise<TokenAnswer> {
  const { tokenEndpoint, refreshToken, oauthClientId, oauthClientSecret, oauthResource } = data
  return requestTokens(tokenEndpoint, new URL(tokenEndpoint).host, {
    grant_type: 'refresh_token',
    refresh_token: refreshToken,
    ...(oauthClientId && { client_id: oauthClientId }),
    ...(oauthClientSecret && { client_secret: oauthClientSecret }),
    ...(oauthResource && { resource: oauthResource }),
  })
}

async function refreshSuite(
  platformId: string,
  { refreshToken, clientId, clientSecret }: PlatformCredentialData,
): Promise<TokenAnswer> {
  if (!refreshToken || !clientId || !clientSecret) {
    throw new TokenRefused('Cannot refresh: missing refresh token or client credentials', SIGN_IN)
  }
  return refreshSuiteTokens(platformId, clientId, clientSecret, refreshToken)
}

const underWay = new Map<string, Promise<string>>()

/**
 * Refreshes a connection's token. Many services accept a refresh token only once, so everybody who needs a new token
 * waits for the same one.
 */
function refreshOnce(id: string, refresh: () => Promise<TokenAnswer>): Promise<string> {
  const begun = underWay.get(id)
  if (begun) return begun
  const token = refreshAndStore(id, refresh).finally(() => underWay.delete(id))
  underWay.set(id, token)
  return token
}

async function refreshAndStore(id: string, refresh: () => Promise<TokenAnswer>): Promise<string> {
  const before = getPlatformCredentialData(id)
  const answer = await refresh()
  const { access_token: accessToken, refresh_token: refreshToken } = answer
  const now = getPlatformCredentialData(id)
  // If the user has signed in again or entered a key meanwhile, this token is out of date and must not replace the new
  // one.
  if (now?.refreshToken !== before?.refreshToken) return now?.accessToken ?? accessToken
  const last = now?.accessToken
  mergePlatformCredentialData(id, {
    accessToken,
    expiresAt: expiryOf(answer),
    ...(refreshToken && { refreshToken }),
    // Some servers have the token in their address, so it is replaced there, too.
    ...(last &&
      now.mcpServerUrl?.includes(last) && { mcpServerUrl: now.mcpServerUrl.replace(last, accessToken) }),
  })
  return accessToken
}
