import type { MCPTool } from '../../../../contract/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { HttpError } from '../../../frame/http/index.ts'
import { getPlatformCredential, markCredentialsStored } from '../credentials.ts'
import { getMcpEndpoint } from '../endpoints.ts'
import { isOutOfService } from '../refusals.ts'
import {
  getPlatformCredentialData,
  mergePlatformCredentialData,
  type PlatformCredentialData,
} from '../secrets.ts'
import { resolveMcpEndpointUrl, type ServerOfConnection, serverUrl } from './address.ts'
import { connectAndVerify } from './client.ts'
import { asUser, noteServer } from './connection.ts'
import { OAuthRequiredError } from './failures.ts'
import {
  type Demand,
  ManualRegistrationRequiredError,
  type OAuthClient,
  startMcpOAuthFlow,
} from './signIn.ts'

/**
 * Asks a server for its tools, even if they are known, and stores whether it has answered. Some that have forgotten a
 * sign-in ask for a new one only where there is none.
 */
export async function verifyServer(server: ServerOfConnection): Promise<MCPTool[]> {
  try {
    return await verify(server)
  } catch (error) {
    if (!secretsOf(server).accessToken || !isBareRefusal(error)) throw error
    const asked = connectAndVerify(serverUrl(server), { type: 'url-embedded' })
    const demand = await asked.catch(refusal => refusal)
    if (!(demand instanceof OAuthRequiredError)) throw error
    // The card offers a sign-in only while the server is unverified.
    noteServer(server, null)
    throw demand
  }
}

/** Whether a server refuses a sign-in without a word on how to renew it. The official library calls that its own fault. */
function isBareRefusal(error: unknown): boolean {
  const refusal = [error, Object(error).cause].find(each => each instanceof HttpError)
  return refusal?.status === 401 || (refusal?.status === 500 && refusal.body.includes('server_error'))
}

async function verify(server: ServerOfConnection): Promise<MCPTool[]> {
  let asked = serverUrl(server)
  try {
    const tools = await asUser(server, (url, auth) => {
      asked = url
      return connectAndVerify(url, auth)
    })
    // The server has listed its tools, but one of them needs more than the user has consented to.
    if (secretsOf(server).neededScopes) throw new OAuthRequiredError(serverUrl(server))
    noteAnswer(server, asked, tools.length)
    return tools
  } catch (error) {
    // One that has worked will do so again.
    const isPassing =
      isOutOfService(error) && getMcpEndpoint(server.credentialId, server.productId)?.mcpVerified
    if (!(error instanceof OAuthRequiredError) && !isPassing) noteAnswer(server, asked, null)
    throw error
  }
}

/** A late answer says nothing of an address that the user has entered meanwhile. */
function noteAnswer(server: ServerOfConnection, asked: URL, toolCount: number | null): void {
  if (URL.parse(resolveMcpEndpointUrl(server) ?? '')?.href === asked.href) noteServer(server, toolCount)
}

/** Has the user sign in to a server. `client` is what they have entered if programs can't register themselves there. */
export async function signInToServer(server: ServerOfConnection, client?: OAuthClient): Promise<MCPTool[]> {
  const { credentialId } = server
  const url = serverUrl(server)
  const last = secretsOf(server)
  const tokens = await startMcpOAuthFlow({
    server: url,
    demand: { ...(await demandOf(url)), ...scopeWithEarlier(last) },
    credentialAlias: getPlatformCredential(credentialId)?.alias ?? '',
    client,
    last,
  }).catch(error => {
    // This isn't a failure of the server: the card then offers to enter a client instead.
    if (!(error instanceof ManualRegistrationRequiredError)) noteAnswer(server, url, null)
    throw error
  })
  if (serverUrl(server).host !== url.host) {
    throw new ExplainedError('The server’s address was changed during the sign-in. Sign in to the new one.')
  }
  mergePlatformCredentialData(credentialId, { ...tokens, neededScopes: undefined })
  markCredentialsStored(credentialId)
  const tools = await verify(server).catch(error => verifyByAddress(server, error))
  markCredentialsStored(credentialId, true)
  return tools
}

async function demandOf(server: URL): Promise<Demand> {
  try {
    await connectAndVerify(server, { type: 'url-embedded' })
  } catch (error) {
    if (error instanceof OAuthRequiredError) return error
    throw error
  }
  // Some servers show their tools to everybody, and want a sign-in only for a call.
  return new OAuthRequiredError(server)
}

/**
 * What the next sign-in asks for. It has to include what was granted before, since a new consent replaces the old one.
 */
function scopeWithEarlier({ neededScopes, grantedScopes = '' }: PlatformCredentialData): Partial<Demand> {
  if (!neededScopes) return {}
  const scopes = `${grantedScopes} ${neededScopes}`.split(' ').filter(Boolean)
  return { scope: [...new Set(scopes)].join(' ') }
}

const TOKEN_IN_PATH = /\/(?:eyJ[\w-]+\.[\w.-]+|(?:[\w+-]|%2[BF]){24,}(?:=|%3D)*)\//i

/** Verifies a server that wants the new token in its address, in place of the old one. */
async function verifyByAddress(server: ServerOfConnection, refusal: unknown): Promise<MCPTool[]> {
  const { origin, host, pathname } = serverUrl(server)
  const { accessToken = '' } = secretsOf(server)
  if (!TOKEN_IN_PATH.test(pathname)) {
    if (!(refusal instanceof OAuthRequiredError)) throw refusal
    throw new ExplainedError(
      'MCP verification failed after OAuth — bearer auth rejected and URL has no substitutable token segment',
      `${host} doesn't take the sign-in that it has asked for. Ask its provider.`,
      { cause: refusal },
    )
  }
  const mcpServerUrl = origin + pathname.replace(TOKEN_IN_PATH, `/${accessToken}/`)
  const tools = await connectAndVerify(new URL(mcpServerUrl), { type: 'url-embedded' })
  mergePlatformCredentialData(server.credentialId, { mcpServerUrl })
  noteServer(server, tools.length)
  return tools
}

const secretsOf = ({ credentialId }: ServerOfConnection): PlatformCredentialData =>
  getPlatformCredentialData(credentialId) ?? {}
