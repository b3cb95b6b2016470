/*
 * Finds the token to send for a stored connection. Outside the two suites it is the first secret
 * present. A suite's access token is reused while it has more than five minutes left, else a
 * refresh replaces it and the answer is stored.
 */
import { ExplainedError } from '../errors/index.ts'
import { getPlatformCredential } from './credentials.ts'
import { expiryOf } from './oauth/tokens.ts'
import { getPlatformCredentialData, mergePlatformCredentialData } from './secrets.ts'
import { refreshSuiteTokens } from './suiteSignIn.ts'

const refreshes = new Map<string, Promise<string>>()

/** TEMPORARY, until the resolver for all vendors is there. */
export async function getValidAccessToken(id: string, force = false): Promise<string> {
  const platformId = getPlatformCredential(id)?.platformId ?? 'unknown'
  const data = getPlatformCredentialData(id) ?? {}
  const { accessToken, expiresAt = '', refreshToken, clientId, clientSecret } = data
  if (!['google_workspace', 'microsoft_365'].includes(platformId)) {
    const token = data.accessToken ?? data.apiKey ?? data.token ?? data.gatewayToken ?? data.mcpApiKey
    if (!token) throw new ExplainedError(`No usable token for credential ${id} (platformId=${platformId})`)
    return token
  }
  if (!accessToken) throw new ExplainedError('No access token stored')
  // Without a readable expiry the difference is NaN, the comparison fails and the token is
  // refreshed.
  if (!force && Date.parse(expiresAt) - Date.now() > 300_000) return accessToken
  if (!refreshToken || !clientId || !clientSecret)
    throw new ExplainedError('Cannot refresh: missing refresh token or client credentials')
  // Nothing is awaited between this lookup and the `set` below, so simultaneous callers share one
  // refresh, forced ones too. The entry goes when it settles, so a failure isn't kept.
  const running = refreshes.get(id)
  if (running) return running
  const work = refreshSuiteTokens(platformId, clientId, clientSecret, refreshToken)
    .then(answer => {
      mergePlatformCredentialData(id, {
        accessToken: answer.access_token,
        expiresAt: expiryOf(answer),
        ...(answer.refresh_token && { refreshToken: answer.refresh_token }),
      })
      return answer.access_token
    })
    .finally(() => refreshes.delete(id))
  refreshes.set(id, work)
  return work
}
