import type { McpEndpoint } from '../../../../contract/index.ts'
import { DEFAULT_WS_ID } from '../../../../contract/workspace.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { handle, handleOk } from '../../../frame/messages/index.ts'
import { checkDispatch } from '../../../records/governance/index.ts'
import { getPlatformCredential } from '../credentials.ts'
import { getMcpEndpointsForCredential, removeMcpEndpoint, upsertMcpEndpoint } from '../endpoints.ts'
import {
  getPlatformCredentialData,
  hasPlatformCredentialData,
  mergePlatformCredentialData,
} from '../secrets.ts'
import { asServerUrl, type ServerOfConnection } from './address.ts'
import { callTool, listTools } from './client.ts'
import { asUser } from './connection.ts'
import { KeyRefused, OAuthRequiredError } from './failures.ts'
import { ManualRegistrationRequiredError } from './signIn.ts'
import { extractText, knownIn } from './toolResult.ts'
import { signInToServer, verifyServer } from './verify.ts'

export function registerMcpHandlers(): void {
  handleOk('platform:mcpVerify', async (id, productId) => {
    try {
      const tools = await verifyServer(serverOf(id, productId))
      return {
        toolCount: tools.length,
        tools: tools.map(({ name, description, annotations }) => ({ name, description, annotations })),
      }
    } catch (error) {
      if (!(error instanceof OAuthRequiredError) || error instanceof KeyRefused) throw error
      const { resourceMetadataUrl } = error
      return { ok: false, needsOAuth: true, resourceMetadataUrl, error: 'OAuth setup required' }
    }
  })
  handleOk('platform:mcpOAuthStart', async (id, { clientId = '', clientSecret = '' } = {}) => {
    try {
      const entered = { clientId: clientId.trim(), clientSecret: clientSecret.trim() }
      const client = entered.clientId ? entered : undefined
      return { toolCount: (await signInToServer(serverOf(id), client)).length }
    } catch (error) {
      if (!(error instanceof ManualRegistrationRequiredError)) throw error
      const { authServerMetadata, sentence } = error
      return { ok: false, needsManualReg: true, authServerMetadata, error: sentence }
    }
  })
  handleOk('platform:mcpListTools', async (id, productId) => ({
    tools: await asUser(serverOf(id, productId), listTools),
  }))
  handleOk('platform:mcpCallTool', async (id, toolName, args, productId) =>
    preview(serverOf(id, productId), toolName, args),
  )
  handle('platform:mcpListEndpoints', getMcpEndpointsForCredential)
  handle('platform:mcpAddEndpoint', addServer)
  handle('platform:mcpRemoveEndpoint', removeServer)
}

/** A server of a connection: that of a product or, if none is named, the connection's own. */
function serverOf(credentialId: string, productId?: string): ServerOfConnection {
  const credential = getPlatformCredential(credentialId)
  if (!credential) throw new ExplainedError('Credential not found')
  if (hasPlatformCredentialData(credentialId) && !getPlatformCredentialData(credentialId)) {
    throw new ExplainedError('Could not read stored credentials')
  }
  return { credentialId, productId: productId ?? credential.platformId }
}

/** Calls a tool to show what it answers. This only works for tools that change nothing, since the user isn't asked. */
async function preview(
  server: ServerOfConnection,
  toolName: string,
  args: Readonly<Record<string, unknown>>,
) {
  const { productId } = server
  if (checkDispatch(DEFAULT_WS_ID, toolName, productId) === 'block') {
    throw new ExplainedError(
      `Blocked by policy: tool '${toolName}' is not permitted on platform '${productId}'.`,
    )
  }
  const tools = await asUser(server, listTools)
  if (tools.find(({ name }) => name === toolName)?.annotations?.readOnlyHint !== true) {
    throw new ExplainedError(
      `Rejected: tool '${toolName}' is not annotated as read-only and cannot be called through the preview path. Use a workflow step or chat dispatch to execute write operations.`,
    )
  }
  const result = await asUser(server, (url, auth) => callTool(url, auth, toolName, args))
  // Many servers send each entry of a list as a text of its own, and together these are no JSON.
  const data = result.isError ? undefined : knownIn(result)
  const text = Array.isArray(data) ? JSON.stringify(data) : extractText(result)
  return { text, isError: result.isError, content: result.content }
}

export let whenGone = (_credentialId: string, _productId: string): void => {}

/** Hands in what else goes with a server that was removed, or has made way for another one of its name. */
export function onServerGone(forget: typeof whenGone): void {
  whenGone = forget
}

/** Adds a server. Its address is stored with the secrets, since it can contain one. */
function addServer(credentialId: string, productId: string, address: string): McpEndpoint[] {
  const { href } = asServerUrl(address)
  const { namedMcpServerUrls } = getPlatformCredentialData(credentialId) ?? {}
  if (namedMcpServerUrls?.[productId] !== href) whenGone(credentialId, productId)
  mergePlatformCredentialData(credentialId, {
    namedMcpServerUrls: { ...namedMcpServerUrls, [productId]: href },
  })
  upsertMcpEndpoint(credentialId, productId, '', false)
  return getMcpEndpointsForCredential(credentialId)
}

function removeServer(credentialId: string, productId: string): McpEndpoint[] {
  whenGone(credentialId, productId)
  removeMcpEndpoint(credentialId, productId)
  const { [productId]: removed, ...others } =
    getPlatformCredentialData(credentialId)?.namedMcpServerUrls ?? {}
  if (removed) mergePlatformCredentialData(credentialId, { namedMcpServerUrls: others })
  return getMcpEndpointsForCredential(credentialId)
}
