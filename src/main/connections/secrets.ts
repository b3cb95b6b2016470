import { existsSync, readFileSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { safeStorage } from 'electron'
import { ExplainedError, hideSecret } from '../errors/index.ts'
import { patiently, replaceFile, WORKSPACE_DIR } from '../storage/index.ts'
import { getPlatformCredential } from './credentials.ts'
import { secretsInAddress } from './secretAddress.ts'

/** What is secret about one connection, and what was learnt with it. Kept as one encrypted file, never in the database. */
export interface PlatformCredentialData {
  readonly authType?: string
  /** Also the single value of a connection of type "custom". */
  readonly apiKey?: string
  readonly token?: string
  readonly username?: string
  readonly password?: string
  readonly accessToken?: string
  readonly refreshToken?: string
  /** When `accessToken` ends, as an ISO time. */
  readonly expiresAt?: string
  /** The user's own client at Google or Microsoft. */
  readonly clientId?: string
  readonly clientSecret?: string
  readonly userEmail?: string
  readonly userDisplayName?: string
  /** Separated by blanks. */
  readonly grantedScopes?: string
  /** The connection's own MCP server. Its address may carry a token. */
  readonly mcpServerUrl?: string
  /** The addresses of its other MCP servers, by product id. */
  readonly namedMcpServerUrls?: Readonly<Record<string, string>>
  readonly mcpApiKey?: string
  readonly gatewayToken?: string
  /** Where the sign-in to an MCP server is refreshed, and the client that it was made with. */
  readonly tokenEndpoint?: string
  readonly oauthClientId?: string
  readonly oauthClientSecret?: string
  /** What the sign-in is for, in the server's own spelling. */
  readonly oauthResource?: string
  /** What a tool asked for beyond `grantedScopes`. The next sign-in has the user consent to it. */
  readonly neededScopes?: string
}

const CREDS_DIR = join(WORKSPACE_DIR, 'config', 'platform-creds')

/** What the files held when they were last read. Every request to a service needs it. */
const lastRead = new Map<string, { readonly version: string; readonly data: PlatformCredentialData }>()

/** Once is enough for the log. */
const unreadable = new Set<string>()

/** The only ids that lead to a file are those of connections that there are. */
const credPath = (id: string): string | null => getPlatformCredential(id) && join(CREDS_DIR, `${id}.cred`)

/** Replaces all of it. Fails for a connection that was removed, perhaps while its sign-in was still under way. */
export function setPlatformCredentialData(id: string, data: PlatformCredentialData): void {
  const file = credPath(id)
  if (!file) throw new ExplainedError('This connection was removed, so nothing was stored for it.')
  if (!safeStorage.isEncryptionAvailable()) throw new ExplainedError('OS encryption unavailable')
  hideSecretsOf(data)
  replaceFile(file, safeStorage.encryptString(JSON.stringify(data)))
  lastRead.delete(id)
}

/** Null when there is nothing that can be read on this machine. */
export function getPlatformCredentialData(id: string): PlatformCredentialData | null {
  const file = credPath(id)
  const state = file && statSync(file, { throwIfNoEntry: false })
  if (!state || !safeStorage.isEncryptionAvailable()) return null
  const version = `${state.ino} ${state.mtimeMs} ${state.size}`
  const last = lastRead.get(id)
  if (last?.version === version) return last.data
  try {
    const data: PlatformCredentialData = JSON.parse(safeStorage.decryptString(readFileSync(file)))
    hideSecretsOf(data)
    lastRead.set(id, { version, data })
    return data
  } catch (error) {
    if (!unreadable.has(id)) console.warn(`[Connections] The secrets of ${id} can't be read here:`, error)
    unreadable.add(id)
    return null
  }
}

export function deletePlatformCredentialData(id: string): void {
  const file = credPath(id)
  if (file) patiently(() => rmSync(file, { force: true }))
  lastRead.delete(id)
}

/** Whether there are secrets, readable or not. */
export function hasPlatformCredentialData(id: string): boolean {
  const file = credPath(id)
  return file !== null && existsSync(file)
}

/** For whoever waited before it: what was stored in the meantime stays, unless the patch names it. */
export function mergePlatformCredentialData(id: string, patch: PlatformCredentialData): void {
  setPlatformCredentialData(id, { ...getPlatformCredentialData(id), ...patch })
}

const NO_SECRETS: readonly string[] = [
  'authType',
  'username',
  'expiresAt',
  'clientId',
  'userEmail',
  'userDisplayName',
  'grantedScopes',
  'tokenEndpoint',
  'oauthClientId',
  'oauthResource',
  'neededScopes',
] satisfies (keyof PlatformCredentialData)[]

function hideSecretsOf({ mcpServerUrl, namedMcpServerUrls, ...others }: PlatformCredentialData): void {
  const addresses = [mcpServerUrl, ...Object.values(namedMcpServerUrls ?? {})]
  for (const address of addresses) if (address) secretsInAddress(address).forEach(hideSecret)
  for (const [name, value] of Object.entries(others)) {
    if (typeof value === 'string' && !NO_SECRETS.includes(name)) hideSecret(value)
  }
}
