import { randomUUID } from 'node:crypto'
import type { NewPlatformCredentialInput, PlatformCredential } from '../../../contract/index.ts'
import { db, flag, nullableFlag, table, value } from '../../frame/storage/index.ts'
import { nameOfService } from './catalogue.ts'

const credentials = table<PlatformCredential>('platform_credentials', {
  id: value(),
  workspaceId: value(),
  platformId: value(),
  platformName: value(),
  platformIcon: value(),
  category: value(),
  authType: value(),
  alias: value(),
  mcpServerUrl: value(),
  customBaseUrl: value(),
  hasCredentials: flag(),
  isValid: nullableFlag(),
  mcpVerified: flag(),
  mcpVerifiedAt: value(),
  createdAt: value(),
  lastTestedAt: value(),
})

const now = () => new Date().toISOString()

/**
 * Adds a connection, without its secrets. These are stored separately, followed by `markCredentialsStored`. The address
 * of its MCP server is one of them.
 */
export function addPlatformCredential(
  input: Omit<NewPlatformCredentialInput, 'mcpServerUrl'>,
): PlatformCredential {
  return credentials.insert({
    id: randomUUID(),
    workspaceId: input.workspaceId,
    platformId: input.platformId,
    platformName: input.platformName,
    platformIcon: input.platformIcon,
    category: input.category,
    authType: input.authType,
    alias: input.alias,
    customBaseUrl: input.customBaseUrl ?? null,
    createdAt: now(),
  })
}

export const getPlatformCredential = (id: string): PlatformCredential | null => credentials.get(id)

/** All connections, the oldest first. */
export function listPlatformCredentials(workspaceId: string): PlatformCredential[] {
  return credentials.all('WHERE workspace_id = ? ORDER BY created_at, rowid', [workspaceId])
}

/**
 * All connections with the names that the chief uses for them. That is the platform if there is only one connection to
 * it, and else the connection's own name.
 */
export function listNamedConnections(
  workspaceId: string,
): (PlatformCredential & { readonly name: string })[] {
  const all = listPlatformCredentials(workspaceId)
  return all.map(credential => {
    const { platformId, alias } = credential
    const alike = all.filter(other => other.platformId === platformId)
    const isClear = alike.length === 1 && !isOwn(platformId)
    return { ...credential, name: isClear ? platformId : alias }
  })
}

/** Whether this is a server that the user has added. Each of these is a service of its own. */
const isOwn = (platformId: string) => platformId.startsWith('custom_')

/** What the user calls a service. A server that they have added has the name that they gave it. */
export const nameOfPlace = ({ platformId, credentialId }: Place): string =>
  (isOwn(platformId) && getPlatformCredential(credentialId)?.alias) || nameOfService(platformId)

interface Place {
  readonly platformId: string
  readonly credentialId: string
}

/** The name of an account if the user has others at the same service; undefined if it is the only one. */
export function accountAmongSeveral(id: string): string | undefined {
  const { workspaceId = '', platformId = '', alias } = getPlatformCredential(id) ?? {}
  const alike = listPlatformCredentials(workspaceId).filter(other => other.platformId === platformId)
  return alike.length > 1 && !isOwn(platformId) ? alias : undefined
}

export function renamePlatformCredential(id: string, alias: string): void {
  credentials.update(id, { alias })
}

/**
 * Forgets the servers' addresses in the database, where earlier versions stored them. A backup can come from somebody else,
 * and the user's sign-in or key would go wherever that names. A server of the user's own has no other address.
 */
export function resetServerAddresses(): void {
  const others = "platform_id NOT GLOB 'custom_*'"
  db.exec(`
    UPDATE platform_credentials SET mcp_server_url = NULL WHERE ${others};
    UPDATE platform_mcp_endpoints SET mcp_server_url = ''
      WHERE credential_id IN (SELECT id FROM platform_credentials WHERE ${others});
  `)
}

/** Notes that a connection has secrets. Without `isValid`, they count as untested. */
export function markCredentialsStored(id: string, isValid: boolean | null = null): void {
  credentials.update(id, { hasCredentials: true, isValid, lastTestedAt: now() })
}

export function updatePlatformValidity(id: string, isValid: boolean): void {
  credentials.update(id, { isValid, lastTestedAt: now() })
}

export function updateMcpVerified(id: string, mcpVerified: boolean): void {
  const mcpVerifiedAt = mcpVerified ? now() : null
  credentials.update(id, { mcpVerified, mcpVerifiedAt })
}

/** Removes a connection with its endpoints, but not the file with its secrets. */
export const removePlatformCredential = (id: string): boolean => credentials.remove(id)
