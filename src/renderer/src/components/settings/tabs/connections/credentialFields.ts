/*
 * Builds the tables that say which inputs a credential form has for each kind of connection. One
 * table serves new connections and the other existing ones, and a lookup picks the list for a type
 * from whichever table it is given. A type without an entry gets the `api_key` list, so the table
 * type makes that entry mandatory.
 */
import type { PlatformAuthType } from '../../../../../../contract/index.ts'

export interface CredentialField {
  readonly key: string
  readonly label: string
  readonly placeholder: string
  /** An "address" is shown while it is typed, although it can contain a token. */
  readonly kind: 'secret' | 'plain' | 'address'
}

/**
 * The other types may be left out, but `api_key` is required because `fieldsOf` falls back to it.
 */
export type FieldsByType = Readonly<Partial<Record<PlatformAuthType, readonly CredentialField[]>>> & {
  readonly api_key: readonly CredentialField[]
}

const secret = (key: string, label: string, placeholder: string): CredentialField => ({
  key,
  label,
  placeholder,
  kind: 'secret',
})
/**
 * The later `kind` overrides the 'secret' that the spread brings in, so the order of these two
 * lines matters.
 */
const plain = (key: string, label: string, placeholder: string): CredentialField => ({
  ...secret(key, label, placeholder),
  kind: 'plain',
})

/**
 * Both tables hold this same array, so a change here reaches new and existing browser sessions
 * alike.
 */
const webLogin = [
  plain('username', 'Username / Email', 'Login email'),
  secret('password', 'Password', 'Login password'),
]

/** The fields for a new connection, by its type. */
export const CRED_FIELD_DEFS: FieldsByType = {
  api_key: [secret('apiKey', 'API Key', 'Paste your API key here')],
  bearer_token: [secret('token', 'Bearer Token', 'Bearer token')],
  basic_auth: [
    plain('username', 'Username', 'Username or email'),
    secret('password', 'Password', 'Password'),
  ],
  oauth2: [secret('accessToken', 'Access Token', 'OAuth access token')],
  mcp: [secret('mcpApiKey', 'MCP API Key (if required)', 'Optional API key for this MCP server')],
  browser_session: webLogin,
  gateway_token: [secret('gatewayToken', 'Gateway Access Token', 'Token')],
  custom: [secret('apiKey', 'Credential', 'Credential value')],
}

/** The fields for an existing connection, by its type. */
export const FIELD_DEFS: FieldsByType = {
  api_key: [secret('apiKey', 'API Key', 'Your API key')],
  bearer_token: [secret('token', 'Bearer Token', 'Bearer token')],
  basic_auth: [plain('username', 'Username', 'Username'), secret('password', 'Password', 'Password')],
  oauth2: [
    secret('accessToken', 'Access Token', 'OAuth access token'),
    secret('refreshToken', 'Refresh Token (optional)', 'OAuth refresh token'),
  ],
  mcp: [
    { key: 'mcpServerUrl', label: 'MCP Server URL', placeholder: 'https://…', kind: 'address' },
    secret('mcpApiKey', 'API Key (if required)', 'Optional API key'),
  ],
  browser_session: webLogin,
  gateway_token: [secret('gatewayToken', 'Gateway Token', 'Access token')],
  custom: [secret('apiKey', 'Credential', 'Custom credential value')],
}

/**
 * Only a missing entry falls back to `api_key`; an empty list would be returned as it is.
 */
export const fieldsOf = (fields: FieldsByType, type: PlatformAuthType): readonly CredentialField[] =>
  fields[type] ?? fields.api_key

/**
 * Replaces every underscore, so 'browser_session' becomes 'browser session'.
 */
export const fieldInWords = (type: PlatformAuthType): string => type.replaceAll('_', ' ')
