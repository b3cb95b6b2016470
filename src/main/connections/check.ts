import type { PlatformCredential } from '../../contract/index.ts'
import { address } from '../addresses/index.ts'
import { ExplainedError } from '../errors/index.ts'
import { getJson, HttpError } from '../http/index.ts'
import { getValidAccessToken } from './accessToken.ts'
import { getPlatformCredential, markCredentialsStored, updatePlatformValidity } from './credentials.ts'
import { testGmailConnection } from './gmail/client.ts'
import { verifyServer } from './mcp/verify.ts'
import { getPlatformCredentialData, hasPlatformCredentialData } from './secrets.ts'
import { isSuite, readAccount } from './suiteSignIn.ts'

/** A small read that every valid key may do, and where its answer says whose key it is. */
interface Read {
  readonly service: string
  readonly where: string
  readonly headers: (key: string) => Readonly<Record<string, string>>
  readonly owner?: 'login' | 'name'
}

const bearer = (key: string) => ({ authorization: `Bearer ${key}` })

const READS: Readonly<Record<string, Read>> = {
  github: {
    service: 'GitHub',
    where: `${address('github')}/user`,
    headers: key => ({ ...bearer(key), 'user-agent': 'DuvevOV/0.1', accept: 'application/vnd.github+json' }),
    owner: 'login',
  },
  notion: {
    service: 'Notion',
    where: `${address('notion')}/v1/users/me`,
    headers: key => ({ ...bearer(key), 'notion-version': '2022-06-28' }),
    owner: 'name',
  },
  stripe: {
    service: 'Stripe',
    where: `${address('stripe')}/v1/balance`,
    headers: key => ({ authorization: `Basic ${Buffer.from(`${key}:`).toString('base64')}` }),
  },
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
  if (!data)
    throw new ExplainedError("The stored credentials can't be read on this computer. Enter them again.")
  // What a sign-in to an MCP server gives counts there only.
  if (authType === 'mcp' || data.tokenEndpoint) {
    const tools = await verifyServer({ credentialId: id, productId: platformId })
    return `Connected: ${tools.length} tools found`
  }
  if (platformId === 'google_workspace' && mayReadMail(data.grantedScopes)) return askGmail(id)
  if (isSuite(platformId)) {
    const { userEmail } = await readAccount(platformId, await getValidAccessToken(id))
    return `Connected as ${userEmail}`
  }
  const read = READS[platformId]
  return read ? askWithKey(read, await getValidAccessToken(id)) : null
}

/** Users can leave out any product when they consent. Which ones they did isn't always known. */
const mayReadMail = (scopes = '') => scopes === '' || /gmail|mail\.google/.test(scopes)

async function askGmail(id: string): Promise<string> {
  const tested = await testGmailConnection(id)
  if (!tested.ok) throw new ExplainedError(tested.error)
  return `Connected as ${tested.email} (${tested.messagesTotal?.toLocaleString() ?? '?'} messages)`
}

async function askWithKey({ service, where, headers, owner }: Read, key: string): Promise<string> {
  try {
    const answer = await getJson<Readonly<Record<string, unknown>>>(where, { service, headers: headers(key) })
    const name = owner && answer[owner]
    return typeof name === 'string' ? `Connected as ${name}` : 'Connected'
  } catch (error) {
    if (!(error instanceof HttpError) || error.status !== 401) throw error
    throw new ExplainedError(`${service} refused the key. Enter a valid one under “Configure”.`)
  }
}
