import type {
  CredentialFields,
  ListedCredential,
  NewPlatformCredentialInput,
  PlatformCredential,
} from '../../../contract/index.ts'
import { address } from '../../frame/addresses/index.ts'
import { messageOf } from '../../frame/errors/index.ts'
import { addEvent } from '../../frame/events/index.ts'
import { sendRequest } from '../../frame/http/index.ts'
import { handle, handleOk, handleSuccess } from '../../frame/messages/index.ts'
import { logToDisk } from '../../frame/storage/index.ts'
import { insertFinding } from '../../records/governance/index.ts'
import { getValidAccessToken } from './accessToken.ts'
import { getMCPPlatforms, PLATFORM_CATALOG } from './catalogue.ts'
import { testConnection } from './check.ts'
import {
  addPlatformCredential,
  getPlatformCredential,
  listPlatformCredentials,
  markCredentialsStored,
  removePlatformCredential,
  updateMcpVerified,
} from './credentials.ts'
import { getMcpEndpoint, removeMcpEndpoint, upsertMcpEndpoint } from './endpoints.ts'
import { sendGmailMessage } from './gmail/client.ts'
import { listSheetNames, listSpreadsheets } from './google/sheets.ts'
import { isKeyed } from './keyed.ts'
import { asServerUrl, catalogueAddress, resolveMcpEndpointUrl } from './mcp/address.ts'
import { registerMcpHandlers, whenGone } from './mcp/channels.ts'
import { cancelSignIns } from './oauth/signIn.ts'
import { listRestActions } from './rest/actions.ts'
import {
  deletePlatformCredentialData,
  getPlatformCredentialData,
  hasPlatformCredentialData,
  mergePlatformCredentialData,
  type PlatformCredentialData,
  setPlatformCredentialData,
} from './secrets.ts'
import { connectOAuth, getOAuthStatus, reauthorizeOAuth, refreshOAuth } from './suiteAccounts.ts'

export function registerConnectionHandlers(): void {
  handle('platform:catalog', () =>
    PLATFORM_CATALOG.map(entry => ({
      ...entry,
      needsServer: !entry.isSuite && !isKeyed(entry.id) && !catalogueAddress(entry.id),
    })),
  )
  handle('platform:mcpList', getMCPPlatforms)
  handleSuccess('platform:add', (...given) => ({ credential: add(...given) }))
  handle('platform:list', workspaceId => listPlatformCredentials(workspaceId).map(withScopes))
  handle('platform:remove', remove)
  handleSuccess('platform:setCredentials', (id, { authType, ...entered }) => {
    const fields = filled(entered)
    if (Object.keys(fields).length === 0) return
    const keyHost = keyHostAfter(id, fields)
    if (fields.mcpServerUrl) noteMove(id, asServerUrl(fields.mcpServerUrl))
    const hadSignIn = getPlatformCredentialData(id)?.tokenEndpoint !== undefined
    if (fields.mcpServerUrl || hadSignIn || !getPlatformCredential(id)?.mcpVerified) {
      // What was learnt about another server, or with a sign-in, doesn't hold for this one or this key.
      const productId = getPlatformCredential(id)?.platformId ?? ''
      const known = getMcpEndpoint(id, productId)?.mcpServerUrl
      removeMcpEndpoint(id, productId)
      // Earlier versions kept the address there alone.
      if (known && !fields.mcpServerUrl) upsertMcpEndpoint(id, productId, known, false)
      updateMcpVerified(id, false)
    }
    mergePlatformCredentialData(id, { ...withoutServerSignIn(id), authType, ...fields, keyHost })
    markCredentialsStored(id)
  })
  handle('platform:hasCredentials', hasPlatformCredentialData)
  handleSuccess('platform:test', testConnection)
  handleSuccess('platform:connectOAuth', connectOAuth)
  handle('platform:cancelSignIn', cancelSignIns)
  handle('platform:getOAuthStatus', getOAuthStatus)
  handleSuccess('platform:refreshOAuth', refreshOAuth)
  handleSuccess('platform:reauthorizeOAuth', reauthorizeOAuth)
  handle('platform:sendGmailMessage', async (id, to, subject, body) =>
    sendGmailMessage(await getValidAccessToken(id), to, subject, body),
  )
  handle('platform:debugTokenScopes', debugTokenScopes)
  handle('platform:listRestActions', listRestActions)
  handleOk('platform:listSpreadsheets', async id => ({
    spreadsheets: (await listSpreadsheets(await getValidAccessToken(id))).entries,
  }))
  handleOk('platform:listSheetNames', async (id, spreadsheetId) => ({
    names: await listSheetNames(await getValidAccessToken(id), spreadsheetId),
  }))
  registerMcpHandlers()
}

/** What the user has ticked for a server doesn't hold for one on another host. */
function noteMove(credentialId: string, { hostname }: URL): void {
  const productId = getPlatformCredential(credentialId)?.platformId ?? ''
  const former = resolveMcpEndpointUrl({ credentialId, productId })
  if (former && URL.parse(former)?.hostname !== hostname) whenGone(credentialId, productId)
}

/** A key stays with the server that has worked with it. Whoever had only mistyped the address needn't enter it again. */
function keyHostAfter(id: string, { mcpServerUrl, ...keys }: CredentialFields): string | undefined {
  const own = { credentialId: id, productId: getPlatformCredential(id)?.platformId ?? '' }
  // Where it works isn't noted at a public address.
  if (Object.keys(keys).length > 0) return catalogueAddress(own.productId) ? undefined : ''
  const { keyHost } = getPlatformCredentialData(id) ?? {}
  // Nor did earlier versions.
  const hasWorked = getMcpEndpoint(id, own.productId)?.mcpVerifiedAt
  return keyHost ?? (hasWorked ? URL.parse(resolveMcpEndpointUrl(own) ?? '')?.hostname : undefined)
}

/**
 * Removes the sign-in to an MCP server, since the user has entered a key or an address in its place, and what the former key
 * wasn't allowed to do.
 */
function withoutServerSignIn(id: string): PlatformCredentialData {
  if (!getPlatformCredentialData(id)?.tokenEndpoint) return { neededScopes: undefined }
  return {
    accessToken: undefined,
    refreshToken: undefined,
    tokenEndpoint: undefined,
    oauthResource: undefined,
    neededScopes: undefined,
  }
}

function add(
  input: NewPlatformCredentialInput,
  apiKey = '',
  credentialData: CredentialFields = {},
): PlatformCredential {
  const { mcpServerUrl, ...record } = input
  const secrets = secretsOf(input, apiKey.trim(), credentialData)
  const credential = addPlatformCredential(record)
  const { id, platformName, workspaceId } = credential
  if (secrets) {
    try {
      setPlatformCredentialData(id, secrets)
    } catch (error) {
      // If it stayed, the user would have it twice after the next try.
      removePlatformCredential(id)
      throw error
    }
    markCredentialsStored(id)
  }
  askForPolicy(credential)
  addEvent({ workspaceId, type: 'ProviderAdded', payload: { credentialId: id, platform: platformName } })
  return getPlatformCredential(id) ?? credential
}

function askForPolicy({ id, workspaceId, platformId, platformName }: PlatformCredential): void {
  try {
    insertFinding({
      workspaceId,
      producer: 'system',
      kind: 'policy_needed',
      title: `Policy needed: ${platformName}`,
      contentStructured: { credentialId: id, platformId, platformName },
      contentMd: `A new platform **${platformName}** was connected. Chief should propose a policy governing which agents may access it and what approval levels apply.`,
      immutable: false,
      status: 'open',
    })
  } catch (error) {
    console.warn('[Governance] Failed to insert policy_needed finding:', messageOf(error))
  }
}

/** The secrets that the user has entered; null if there are none. */
function secretsOf(
  { authType, mcpServerUrl }: NewPlatformCredentialInput,
  apiKey: string,
  credentialData: CredentialFields,
): PlatformCredentialData | null {
  const entered = apiKey ? { apiKey } : filled(credentialData)
  const server = authType === 'mcp' && mcpServerUrl ? { mcpServerUrl: asServerUrl(mcpServerUrl).href } : {}
  const secrets = { ...entered, ...server }
  return Object.keys(secrets).length > 0 ? { authType, ...secrets } : null
}

const filled = (fields: CredentialFields): CredentialFields =>
  Object.fromEntries(
    Object.entries(fields).flatMap(([key, text]) => (text.trim() ? [[key, text.trim()]] : [])),
  )

const scopeReported = new Set<string>()

function withScopes(credential: PlatformCredential): ListedCredential {
  const { id, platformId, alias } = credential
  const data = getPlatformCredentialData(id)
  const grantedScopes = data?.grantedScopes ?? ''
  if (data && !scopeReported.has(id)) {
    scopeReported.add(id)
    const count = grantedScopes.trim().split(/\s+/).filter(Boolean).length
    const told =
      count > 0
        ? `${count} scope(s): ${grantedScopes.trim()}`
        : 'EMPTY. Capability gating cannot know what this connection may do; the UI is showing the catalog default rather than a real grant.'
    logToDisk(`[platform:scopes] ${platformId} "${alias}" — grantedScopes: ${told}`)
  }
  // The secrets come from another computer. That isn't the result of a test.
  const isLost = credential.hasCredentials && !data
  const hasServer = resolveMcpEndpointUrl({ credentialId: id, productId: platformId }, data) !== null
  return { ...credential, ...(isLost && { isValid: false, lastTestedAt: null }), grantedScopes, hasServer }
}

function remove(id: string): boolean {
  deletePlatformCredentialData(id)
  return removePlatformCredential(id)
}

async function debugTokenScopes(id: string): Promise<{ scopes: string; gmailRestTest: unknown }> {
  const token = await getValidAccessToken(id)
  const ask = async (where: string, headers?: Record<string, string>): Promise<unknown> =>
    (await sendRequest(where, { service: 'Google', headers })).json()
  const [information, gmailRestTest] = await Promise.all([
    ask(`${address('google-apis')}/oauth2/v3/tokeninfo?${new URLSearchParams({ access_token: token })}`),
    ask(`${address('gmail')}/gmail/v1/users/me/threads?maxResults=1`, { authorization: `Bearer ${token}` }),
  ])
  return { scopes: (information as { scope: string }).scope, gmailRestTest }
}
