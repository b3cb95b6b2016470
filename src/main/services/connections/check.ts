import type { PlatformCredential } from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { HttpError } from '../../frame/http/index.ts'
import { getValidAccessToken } from './accessToken.ts'
import { nameOfService } from './catalogue.ts'
import { getPlatformCredential, markCredentialsStored, updatePlatformValidity } from './credentials.ts'
import { testGmailConnection } from './gmail/client.ts'
import { askWithKey, isKeyed, type KeyedService } from './keyed.ts'
import { resolveMcpEndpointUrl } from './mcp/address.ts'
import { verifyServer } from './mcp/verify.ts'
import { isOutOfService } from './refusals.ts'
import { getPlatformCredentialData, hasPlatformCredentialData } from './secrets.ts'
import { isSuite, readAccount } from './suiteSignIn.ts'

/** For each service, something small that every valid key may read, and the field that says whose key it is. */
const READS: Readonly<Record<KeyedService, readonly [path: string, owner?: 'login' | 'name']>> = {
  github: ['/user', 'login'],
  notion: ['/v1/users/me', 'name'],
  stripe: ['/v1/balance'],
}

/** Tests a connection and stores the result. Services whose interface isn't known here can't be tested. */
export async function testConnection(id: string): Promise<{ message: string }> {
  const credential = getPlatformCredential(id)
  if (!credential) throw new ExplainedError('Credential not found')
  if (!hasPlatformCredentialData(id)) {
    throw new ExplainedError('No credentials stored. Configure credentials first.')
  }
  // Not all of the address, since a new token can be a part of it.
  const server = { credentialId: id, productId: credential.platformId }
  const host = () => URL.parse(resolveMcpEndpointUrl(server) ?? '')?.host
  const asked = host()
  try {
    const message = await ask(credential)
    if (message === null) return { message: "Credentials stored. They can't be tested from here." }
    if (host() === asked) markCredentialsStored(id, true)
    return { message }
  } catch (error) {
    if (isOutOfService(error) || host() !== asked) throw error
    // Gmail can be off in the user's project (403), or the account has none (400). That says nothing of the sign-in, with
    // which other products can be used.
    const isGmailOff = isSuite(credential.platformId) && [400, 403].includes(Object(error).cause?.status)
    if (isGmailOff) markCredentialsStored(id)
    else updatePlatformValidity(id, false)
    throw error
  }
}

/** Asks a service whose account this is. Null if its interface isn't known here. */
async function ask({ id, platformId, authType }: PlatformCredential): Promise<string | null> {
  const data = getPlatformCredentialData(id)
  if (!data) {
    const remedy = isSuite(platformId) ? 'Sign in with “+ Add platform”.' : 'Enter them again.'
    throw new ExplainedError(`The stored credentials can't be read on this computer. ${remedy}`)
  }
  // The token of a sign-in to an MCP server is only valid there.
  if (authType === 'mcp' || data.tokenEndpoint) return askServer(id, platformId)
  if (isSuite(platformId)) {
    const { userEmail } = await accountOf(id, platformId)
    const isMailbox = platformId === 'google_workspace' && mayReadMail(data.grantedScopes)
    return isMailbox ? askGmail(id) : `Connected as ${userEmail}`
  }
  if (isKeyed(platformId)) return askOwner(platformId, await getValidAccessToken(id))
  return resolveMcpEndpointUrl({ credentialId: id, productId: platformId }) ? askServer(id, platformId) : null
}

async function askServer(credentialId: string, productId: string): Promise<string> {
  const tools = await verifyServer({ credentialId, productId })
  return `Connected: ${tools.length} tools found`
}

/** The account at a suite. If its token was refused, only a refresh can tell whether the sign-in has ended. */
async function accountOf(id: string, platformId: string) {
  try {
    return await readAccount(platformId, await getValidAccessToken(id))
  } catch (error) {
    if (!(error instanceof HttpError) || error.status !== 401) throw error
    return readAccount(platformId, await getValidAccessToken(id, true))
  }
}

/**
 * Whether the user has let the application read their mail. When they consent, they can leave out any product. If
 * nothing is known about that, this is true.
 */
const mayReadMail = (scopes = '') => scopes === '' || /gmail|mail\.google/.test(scopes)

async function askGmail(id: string): Promise<string> {
  const tested = await testGmailConnection(id)
  if (!tested.ok) throw new ExplainedError(tested.error, undefined, { cause: tested.cause })
  return `Connected as ${tested.email} (${tested.messagesTotal?.toLocaleString('en') ?? '?'} messages)`
}

async function askOwner(platformId: KeyedService, key: string): Promise<string> {
  const [path, owner] = READS[platformId]
  try {
    const answer = await askWithKey<Readonly<Record<string, unknown>>>(platformId, key, path)
    const name = owner && answer[owner]
    return typeof name === 'string' ? `Connected as ${name}` : 'Connected'
  } catch (error) {
    if (!(error instanceof HttpError)) throw error
    // Stripe has keys for a part of what it offers. GitHub says the same to whoever tries too many wrong ones.
    if (platformId === 'stripe' && error.status === 403) return 'Connected'
    if (error.status !== 401) throw error
    throw new ExplainedError(
      `${nameOfService(platformId)} refused the key. Enter a valid one under “Configure”.`,
    )
  }
}
