import type { PlatformCredential } from '../../contract/index.ts'
import { ExplainedError } from '../errors/index.ts'
import { HttpError } from '../http/index.ts'
import { getValidAccessToken } from './accessToken.ts'
import { nameOfService } from './catalogue.ts'
import { getPlatformCredential, markCredentialsStored, updatePlatformValidity } from './credentials.ts'
import { testGmailConnection } from './gmail/client.ts'
import { askWithKey, isKeyed, type KeyedService } from './keyed.ts'
import { resolveMcpEndpointUrl } from './mcp/address.ts'
import { verifyServer } from './mcp/verify.ts'
import { getPlatformCredentialData, hasPlatformCredentialData } from './secrets.ts'
import { isSuite, readAccount } from './suiteSignIn.ts'

/** A small read that every valid key may do, and where its answer says whose key it is. */
const READS: Readonly<Record<KeyedService, readonly [path: string, owner?: 'login' | 'name']>> = {
  github: ['/user', 'login'],
  notion: ['/v1/users/me', 'name'],
  stripe: ['/v1/balance'],
}

/** Asks the service whether the connection works, where its interface is spoken here, and keeps what it finds. */
export async function testConnection(id: string): Promise<{ message: string }> {
  const credential = getPlatformCredential(id)
  if (!credential) throw new ExplainedError('Credential not found')
  if (!hasPlatformCredentialData(id)) {
    throw new ExplainedError('No credentials stored. Configure credentials first.')
  }
  try {
    const message = await ask(credential)
    if (message === null) return { message: "Credentials stored. They can't be tested from here." }
    markCredentialsStored(id, true)
    return { message }
  } catch (error) {
    updatePlatformValidity(id, false)
    throw error
  }
}

/** Null when the service's interface isn't spoken here. */
async function ask({ id, platformId, authType }: PlatformCredential): Promise<string | null> {
  const data = getPlatformCredentialData(id)
  if (!data) {
    const remedy = isSuite(platformId) ? 'Sign in with “+ Add platform”.' : 'Enter them again.'
    throw new ExplainedError(`The stored credentials can't be read on this computer. ${remedy}`)
  }
  // What a sign-in to an MCP server gives counts there only.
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

/** Whether a token that ended before its time was the last one, only a refresh tells. */
async function accountOf(id: string, platformId: string) {
  try {
    return await readAccount(platformId, await getValidAccessToken(id))
  } catch (error) {
    if (!(error instanceof HttpError) || error.status !== 401) throw error
    return readAccount(platformId, await getValidAccessToken(id, true))
  }
}

/** Users can leave out any product when they consent. Which ones they did isn't always known. */
const mayReadMail = (scopes = '') => scopes === '' || /gmail|mail\.google/.test(scopes)

async function askGmail(id: string): Promise<string> {
  const tested = await testGmailConnection(id)
  if (!tested.ok) throw new ExplainedError(tested.error)
  return `Connected as ${tested.email} (${tested.messagesTotal?.toLocaleString('en') ?? '?'} messages)`
}

async function askOwner(platformId: KeyedService, key: string): Promise<string> {
  const [path, owner] = READS[platformId]
  try {
    const answer = await askWithKey<Readonly<Record<string, unknown>>>(platformId, key, path)
    const name = owner && answer[owner]
    return typeof name === 'string' ? `Connected as ${name}` : 'Connected'
  } catch (error) {
    if (!(error instanceof HttpError) || error.status !== 401) throw error
    throw new ExplainedError(
      `${nameOfService(platformId)} refused the key. Enter a valid one under “Configure”.`,
    )
  }
}
