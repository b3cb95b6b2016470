import type { AuthServerMetadata } from '../../../../contract/index.ts'
import { address } from '../../../frame/addresses/index.ts'
import { ExplainedError, messageOf } from '../../../frame/errors/index.ts'
import { getJson, HttpError } from '../../../frame/http/index.ts'
import { signInWithBrowser } from '../oauth/signIn.ts'
import { expiryOf, requestTokens } from '../oauth/tokens.ts'
import { isSecretAddress } from '../secretAddress.ts'
import type { PlatformCredentialData } from '../secrets.ts'
import { metadataAddresses, type OAuthRequiredError } from './failures.ts'

/** This application as an authorization server knows it. */
export interface OAuthClient {
  readonly clientId: string
  readonly clientSecret?: string
}

/** What a server says when it asks for a sign-in. */
export type Demand = Pick<OAuthRequiredError, 'resourceMetadataUrl' | 'scope'>

interface McpSignIn {
  readonly server: URL
  readonly demand: Demand
  readonly credentialAlias: string
  /** The client that the user has just entered. */
  readonly client?: OAuthClient
  /** What is stored from the last sign-in. */
  readonly last: PlatformCredentialData
}

interface ResourceMetadata {
  readonly resource?: string
  readonly authorization_servers?: readonly string[]
  readonly scopes_supported?: readonly string[]
}

interface AuthServerDocument {
  readonly authorization_endpoint?: string
  readonly token_endpoint?: string
  readonly registration_endpoint?: string
  readonly scopes_supported?: readonly string[]
}

interface AuthServer extends AuthServerMetadata {
  readonly scopes: readonly string[]
}

/** With this scope, a sign-in lasts longer than its first token. Many servers give it only where the user is asked anew. */
const LASTING = 'offline_access'

/**
 * The clients that servers have made for this application. Nobody can have consented to a new one. To one that was entered, or
 * that a server gives to everybody, an administrator may have, and users may not do so themselves.
 */
const handedOut = new Set<string>()

/** The server doesn't let programs register themselves. The user has to do that, and to enter what they get. */
export class ManualRegistrationRequiredError extends ExplainedError {
  override readonly name = 'ManualRegistrationRequiredError'
  readonly authServerMetadata: AuthServerMetadata

  constructor(authServerMetadata: AuthServerMetadata, options?: ErrorOptions) {
    super(
      'Authorization server has no registration_endpoint — supply clientId and clientSecret manually',
      'Manual client registration required',
      options,
    )
    this.authServerMetadata = authServerMetadata
  }
}

/** Has the user sign in to an MCP server in their browser. Answers what has to be stored. */
export async function startMcpOAuthFlow(signIn: McpSignIn): Promise<PlatformCredentialData> {
  const { server, demand, last } = signIn
  const described = await discoverResourceMetadata(server, demand.resourceMetadataUrl)
  const authServer = await discoverAuthServerMetadata(described.authorization_servers[0])
  const resource = described.resource ?? (isSecretAddress(server) ? server.origin : server.href)
  const wanted = (demand.scope?.split(' ') ?? described.scopes_supported ?? []).filter(Boolean)
  // Whoever names no scope gets the usual ones, and would get this one alone.
  const isOffered = wanted.length > 0 && authServer.scopes.includes(LASTING)
  const scopes = [...new Set([...wanted, ...(isOffered ? [LASTING] : [])])]

  const registered = signIn.client ? null : await registerDynamicClient(authServer, signIn.credentialAlias)
  const entered = signIn.client ?? registered
  const client = entered ?? clientOf(last, authServer)
  if (!client) throw new ManualRegistrationRequiredError(authServer)
  const asksAnew = registered !== null && ![last.oauthClientId, ...handedOut].includes(registered.clientId)
  if (registered) handedOut.add(registered.clientId)
  try {
    return await consent(authServer, client, resource, scopes, asksAnew).catch(error => {
      // Not every client may have all that a server lists.
      if (wanted.includes(LASTING) || !messageOf(error).includes('invalid_scope')) throw error
      return consent(authServer, client, resource, wanted, asksAnew)
    })
  } catch (cause) {
    // The server may no longer know the client. It may have said so only on its page in the browser.
    throw entered ? cause : new ManualRegistrationRequiredError(authServer, { cause })
  }
}

function consent(
  { authorizationEndpoint, tokenEndpoint }: AuthServerMetadata,
  { clientId, clientSecret }: OAuthClient,
  resource: string,
  scopes: readonly string[],
  asksAnew: boolean,
): Promise<PlatformCredentialData> {
  const redirectUri = address('mcp-callback')
  const scope = scopes.join(' ')
  return signInWithBrowser({
    redirectUri,
    authorizationEndpoint,
    parameters: {
      client_id: clientId,
      resource,
      ...(scope && { scope }),
      ...(asksAnew && scopes.includes(LASTING) && { prompt: 'consent' }),
    },
    exchange: async (code, verifier) => {
      const tokens = await requestTokens(tokenEndpoint, hostOf(tokenEndpoint), {
        grant_type: 'authorization_code',
        code,
        redirect_uri: redirectUri,
        client_id: clientId,
        code_verifier: verifier,
        resource,
        ...(clientSecret && { client_secret: clientSecret }),
      })
      return {
        authType: 'mcp',
        accessToken: tokens.access_token,
        refreshToken: tokens.refresh_token,
        expiresAt: expiryOf(tokens),
        grantedScopes: tokens.scope ?? scope,
        tokenEndpoint,
        oauthClientId: clientId,
        oauthClientSecret: clientSecret,
        oauthResource: resource,
      }
    },
    connected: () => ({ heading: 'Connected' }),
    refused: 'OAuth error: ',
    unheard: 'Loopback server error: ',
    timedOut: 'OAuth authorization timed out. Please try again.',
  })
}

async function discoverResourceMetadata(server: URL, named: string) {
  const found = await firstDocument<ResourceMetadata>([named, ...metadataAddresses(server)])
  const [authServer] = found?.authorization_servers ?? []
  if (!found || !authServer) {
    throw new ExplainedError(
      `${server.host} doesn't say how to sign in to it. If it takes a key, enter one under “Configure”.`,
    )
  }
  // A server could otherwise ask for a sign-in to another server, and use it there.
  if (found.resource && !covers(found.resource, server)) {
    throw new ExplainedError(
      `${server.host} asks for the sign-in to another server, ${hostOf(found.resource)}, and doesn't get it.`,
    )
  }
  return { ...found, authorization_servers: [authServer] as const }
}

function covers(resource: string, { host, pathname }: URL): boolean {
  const url = URL.parse(resource)
  return url?.host === host && `${pathname}/`.startsWith(`${url.pathname.replace(/\/$/, '')}/`)
}

async function discoverAuthServerMetadata(issuer: string): Promise<AuthServer> {
  const { origin = '', pathname = '' } = URL.parse(issuer) ?? {}
  const path = pathname.replace(/\/$/, '')
  const [oauth, openId] = ['/.well-known/oauth-authorization-server', '/.well-known/openid-configuration']
  const found = await firstDocument<AuthServerDocument>(
    [oauth + path, openId + path, path + openId, path + oauth].map(place => origin + place),
    ({ authorization_endpoint, token_endpoint }) => Boolean(authorization_endpoint && token_endpoint),
  )
  const { authorization_endpoint, token_endpoint, registration_endpoint, scopes_supported } = found ?? {}
  if (!authorization_endpoint || !token_endpoint) {
    throw new ExplainedError(
      `No valid authorization server metadata found at ${issuer}. Ask the provider of the MCP server.`,
    )
  }
  return {
    authorizationEndpoint: authorization_endpoint,
    tokenEndpoint: token_endpoint,
    registrationEndpoint: registration_endpoint,
    scopes: scopes_supported ?? [],
  }
}

/**
 * The first document that exists at one of these addresses. If the server doesn't answer at all, the others aren't
 * tried.
 */
async function firstDocument<T>(
  addresses: readonly string[],
  isComplete: (document: T) => boolean = () => true,
): Promise<T | null> {
  for (const place of new Set(addresses)) {
    const found = await getJson<T>(place, { headers: { accept: 'application/json' } }).catch(whereNone)
    if (found && isComplete(found)) return found
  }
  return null
}

function whereNone(error: unknown): null {
  if (error instanceof HttpError && (error.status !== null || error.body)) return null
  throw error
}

/** Registers this application with a server. Null if the server doesn't allow that, or refuses this application. */
async function registerDynamicClient(
  { registrationEndpoint }: AuthServerMetadata,
  alias: string,
): Promise<OAuthClient | null> {
  if (!registrationEndpoint) return null
  const registered = await getJson<{ client_id?: string; client_secret?: string }>(registrationEndpoint, {
    json: {
      client_name: `DuvevOV — ${alias}`,
      redirect_uris: [address('mcp-callback')],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: 'none',
      application_type: 'native',
    },
  }).catch(whereNone)
  const { client_id, client_secret } = registered ?? {}
  return client_id ? { clientId: client_id, clientSecret: client_secret } : null
}

/**
 * The client that the user has entered for an earlier sign-in. It is used again, since some vendors show its secret
 * only once.
 */
function clientOf(
  { oauthClientId, oauthClientSecret, tokenEndpoint }: PlatformCredentialData,
  authServer: AuthServerMetadata,
): OAuthClient | null {
  if (!oauthClientId || tokenEndpoint !== authServer.tokenEndpoint) return null
  return { clientId: oauthClientId, clientSecret: oauthClientSecret }
}

const hostOf = (place: string): string => URL.parse(place)?.host ?? place
