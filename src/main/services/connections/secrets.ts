import { existsSync, readFileSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { safeStorage } from 'electron'
import { ExplainedError, hideSecret } from '../../frame/errors/index.ts'
import { patiently, replaceFile, WORKSPACE_DIR } from '../../frame/storage/index.ts'
import { notEncrypted } from '../../models/keys/index.ts'
import { getPlatformCredential } from './credentials.ts'
import { secretsInAddress } from './secretAddress.ts'

/**
 * The secrets of a connection, and what was learnt about it with them. They are kept in an encrypted file, never in the
 * database.
 */
export interface PlatformCredentialData {
  readonly authType?: string
  /** This is also the value of a connection of type "custom". */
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
  /** What the user has consented to, separated by blanks. */
  readonly grantedScopes?: string
  /** The connection's own MCP server. Its address may carry a token. */
  readonly mcpServerUrl?: string
  /** The addresses of its other MCP servers, by product id. */
  readonly namedMcpServerUrls?: Readonly<Record<string, string>>
  readonly mcpApiKey?: string
  /** The host of the MCP server that has worked with the key; empty if none has since it was entered. */
  readonly keyHost?: string
  readonly gatewayToken?: string
  /** Where the sign-in to an MCP server is refreshed, and the client that it was made with. */
  readonly tokenEndpoint?: string
  readonly oauthClientId?: string
  readonly oauthClientSecret?: string
  /** The server that the sign-in is for, as it spells its own address. */
  readonly oauthResource?: string
  /** What a tool has asked for beyond `grantedScopes`. At the next sign-in, the user is asked for that, too. */
  readonly neededScopes?: string
}

const CREDS_DIR = join(WORKSPACE_DIR, 'config', 'platform-creds')

/** Secrets as they were last read. Every request to a service needs them. */
const lastRead = new Map<string, Reading>()

interface Reading {
  /** Goes before its connection does, so while there is one, nobody has to look for the other. */
  readonly file: string
  readonly version: string
  readonly data: PlatformCredentialData
}

/** The connections whose secrets can't be read. The log says that only once for each. */
const unreadable = new Set<string>()

/** The file with a connection's secrets. Null if there is no such connection, so that no other id leads to a file. */
const credPath = (id: string): string | null => getPlatformCredential(id) && join(CREDS_DIR, `${id}.cred`)

/**
 * Replaces all secrets of a connection. Fails if the connection was removed, perhaps while its sign-in was under way.
 */
export function setPlatformCredentialData(id: string, data: PlatformCredentialData): void {
  const file = credPath(id)
  if (!file) throw new ExplainedError('This connection was removed, so nothing was stored for it.')
  if (!safeStorage.isEncryptionAvailable()) {
    throw new ExplainedError(notEncrypted('OS encryption unavailable'))
  }
  hideSecretsOf(data)
  replaceFile(file, safeStorage.encryptString(JSON.stringify(data)))
  lastRead.delete(id)
}

/** The secrets of a connection; null if there are none, or none that can be read on this computer. */
export function getPlatformCredentialData(id: string): PlatformCredentialData | null {
  const last = lastRead.get(id)
  const file = last?.file ?? credPath(id)
  const state = file && statSync(file, { throwIfNoEntry: false })
  if (!state || !safeStorage.isEncryptionAvailable()) return null
  const version = `${state.ino} ${state.mtimeMs} ${state.size}`
  if (last?.version === version) return last.data
  try {
    const data: PlatformCredentialData = JSON.parse(safeStorage.decryptString(readFileSync(file)))
    hideSecretsOf(data)
    lastRead.set(id, { file, version, data })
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

/** Whether a connection has secrets, even if they can't be read. */
export function hasPlatformCredentialData(id: string): boolean {
  const file = credPath(id)
  return file !== null && existsSync(file)
}

/** Changes some secrets. What others have stored meanwhile stays, unless the patch names it. */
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
  'keyHost',
] satisfies (keyof PlatformCredentialData)[]

function hideSecretsOf({ mcpServerUrl, namedMcpServerUrls, ...others }: PlatformCredentialData): void {
  const addresses = [mcpServerUrl, ...Object.values(namedMcpServerUrls ?? {})]
  for (const address of addresses) if (address) secretsInAddress(address).forEach(hideSecret)
  for (const [name, value] of Object.entries(others)) {
    if (typeof value === 'string' && !NO_SECRETS.includes(name)) hideSecret(value)
  }
}
