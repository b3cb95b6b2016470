import type { OkResult, SuccessResult } from './results.ts'
import type { ShortText } from './texts.ts'

export type PlatformCategory =
  | 'development'
  | 'crm'
  | 'finance'
  | 'communication'
  | 'project_management'
  | 'productivity'
  | 'storage'
  | 'marketing'
  | 'analytics'
  | 'ecommerce'
  | 'database'
  | 'gateway'
  | 'custom'

export type PlatformAuthType =
  | 'api_key'
  | 'bearer_token'
  | 'basic_auth'
  | 'oauth2'
  | 'mcp'
  | 'browser_session'
  | 'gateway_token'
  | 'custom'

/** One outside service that can be connected. */
export interface PlatformCatalogEntry {
  readonly id: string
  readonly name: string
  readonly category: PlatformCategory
  readonly icon: string
  readonly track: 'B' | 'C' | 'D'
  readonly description: string
  readonly website: string
  readonly apiDocsUrl?: string
  readonly primaryAuthType: PlatformAuthType
  readonly supportedAuthTypes: readonly PlatformAuthType[]
  readonly hasMCP: boolean
  /** "local" means that the server runs on the user's computer. */
  readonly mcpServerUrl?: string
  /** Set if the service can only be used through its own MCP server, and only the user knows the address. */
  readonly needsServer?: boolean
  readonly capabilities: {
    readonly read: readonly string[]
    readonly write: readonly string[]
    readonly admin: readonly string[]
  }
  /** A suite has several products, and one sign-in for all. */
  readonly isSuite?: boolean
  readonly suiteApps?: readonly string[]
  readonly oauthHelpText?: string
  readonly oauthButtonLabel?: string
  readonly credentialPlaceholders?: { readonly clientId: string; readonly clientSecret: string }
  readonly scopeProductMap?: Readonly<Record<string, string>>
}

/** By suite: the service id of each of its products. */
export const SUITE_APP_TO_SERVICE: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  google_workspace: {
    Gmail: 'gmail',
    Drive: 'google_drive',
    Docs: 'google_docs',
    Sheets: 'google_sheets',
    Slides: 'google_slides',
    Calendar: 'google_calendar',
    Meet: 'google_meet',
  },
  microsoft_365: { Mail: 'microsoft_365', Calendar: 'microsoft_365', Files: 'microsoft_365' },
}

/** Whether a service is a platform itself, or one of the products of that suite. */
export const isServedBy = (serviceId: string | null | undefined, platformId: string): boolean =>
  serviceId === platformId ||
  Object.values(SUITE_APP_TO_SERVICE[platformId] ?? {}).some(id => id === serviceId)

/** The service id of a product. If it isn't listed above, that is its name in small letters. */
export const serviceOfProduct = (platformId: string, product: string): string =>
  SUITE_APP_TO_SERVICE[platformId]?.[product] ?? product.toLowerCase()

/** The services of these products, each with the names of its products: some share one. */
export const productsByService = (
  platformId: string,
  products: readonly string[],
): (readonly [service: string, names: string])[] =>
  [...Map.groupBy(products, product => serviceOfProduct(platformId, product))].map(
    ([service, names]) => [service, names.join(', ')] as const,
  )

/** The products of a suite that a sign-in allows. */
export function computeGrantedProducts(
  grantedScopes: string,
  scopeProductMap: PlatformCatalogEntry['scopeProductMap'] = {},
): string[] {
  const scopes = grantedScopes.split(' ').filter(Boolean)
  const granted = Object.entries(scopeProductMap).filter(([part]) =>
    scopes.some(scope => scope.includes(part)),
  )
  return [...new Set(granted.map(([, product]) => product))]
}

/** A connected account. Its secrets are stored elsewhere, and pages never get them. */
export interface PlatformCredential {
  readonly id: string
  readonly workspaceId: string
  readonly platformId: string
  readonly platformName: ShortText
  readonly platformIcon: ShortText
  readonly category: ShortText
  readonly authType: PlatformAuthType
  readonly alias: ShortText
  readonly mcpServerUrl: string | null
  readonly customBaseUrl: string | null
  readonly hasCredentials: boolean
  /** Null if it was never tested. */
  readonly isValid: boolean | null
  readonly mcpVerified: boolean
  readonly mcpVerifiedAt: string | null
  readonly createdAt: string
  readonly lastTestedAt: string | null
}

export interface ListedCredential extends PlatformCredential {
  readonly grantedScopes: string
  /** Whether its own MCP server has an address, from the catalogue or from the user. */
  readonly hasServer: boolean
}

export type NewPlatformCredentialInput = Pick<
  PlatformCredential,
  'workspaceId' | 'platformId' | 'platformName' | 'platformIcon' | 'category' | 'authType' | 'alias'
> & { readonly mcpServerUrl?: string; readonly customBaseUrl?: string }

/** The secret fields that the connection form collects. */
export type CredentialFields = Readonly<Record<string, string>>

/** One MCP server of a connected account. */
export interface McpEndpoint {
  readonly id: string
  readonly credentialId: string
  readonly productId: string
  /** Empty if the user has entered the address, since it is then a secret. */
  readonly mcpServerUrl: string
  readonly mcpVerified: boolean
  /** When it last passed a test, or first did something for a task although nobody had tested it. */
  readonly mcpVerifiedAt: string | null
  readonly toolCount: number | null
  /** "rest_only" if the server has refused, and the service's REST interface has answered instead. */
  readonly mcpTierConfirmed: string
}

export interface McpToolSummary {
  readonly name: string
  readonly description: string
  readonly annotations?: {
    readonly readOnlyHint?: boolean
    readonly destructiveHint?: boolean
    readonly [hint: string]: unknown
  }
}

export interface MCPTool extends McpToolSummary {
  readonly inputSchema: Readonly<Record<string, unknown>>
}

/** The server wants the user to sign in first. */
interface McpNeedsOAuth {
  readonly ok: false
  readonly needsOAuth: true
  readonly resourceMetadataUrl: string
  readonly error: string
}

/** The addresses at which users of an MCP server sign in. */
export interface AuthServerMetadata {
  readonly authorizationEndpoint: string
  readonly tokenEndpoint: string
  /** Absent if programs can't register themselves. */
  readonly registrationEndpoint?: string
}

/** The server needs an OAuth client that the user has to register by hand. */
interface McpNeedsManualRegistration {
  readonly ok: false
  readonly needsManualReg: true
  readonly authServerMetadata: AuthServerMetadata
  readonly error: string
}

export interface RestAction {
  readonly name: string
  readonly description: string
  readonly safety: 'read_only' | 'destructive'
}

export type OAuthStatus =
  | { readonly connected: false }
  | {
      readonly connected: true
      readonly userEmail?: string
      readonly userDisplayName?: string
      readonly isExpired: boolean
      readonly expiresAt?: string
    }

export interface Spreadsheet {
  readonly id: string
  readonly name: string
  readonly modifiedTime: string
}

export type ValidityChange =
  | { readonly credId: string; readonly isValid: true }
  | { readonly credId: string; readonly isValid: false; readonly error: string }

export interface PlatformRequests {
  'platform:catalog': () => PlatformCatalogEntry[]
  'platform:mcpList': () => PlatformCatalogEntry[]
  'platform:add': (
    input: NewPlatformCredentialInput,
    apiKey?: string,
    credentialData?: CredentialFields,
  ) => SuccessResult<{ credential: PlatformCredential }>
  'platform:list': (workspaceId: string) => ListedCredential[]
  'platform:remove': (id: string) => boolean
  'platform:setCredentials': (id: string, data: CredentialFields) => SuccessResult
  'platform:hasCredentials': (id: string) => boolean
  'platform:test': (id: string) => SuccessResult<{ message: string }>
  'platform:connectOAuth': (
    platformId: string,
    clientId: string,
    clientSecret: string,
  ) => SuccessResult<{ credential: PlatformCredential; userEmail?: string }>
  /** Cancels all sign-ins that wait for the browser. */
  'platform:cancelSignIn': () => void
  'platform:getOAuthStatus': (credentialId: string) => OAuthStatus
  'platform:refreshOAuth': (credentialId: string) => SuccessResult
  'platform:reauthorizeOAuth': (credentialId: string) => SuccessResult<{ userEmail?: string }>
  'platform:debugTokenScopes': (credentialId: string) => {
    scopes: string
    gmailRestTest: unknown
  }
  'platform:sendGmailMessage': (credentialId: string, to: string, subject: string, body: string) => unknown
  'platform:mcpVerify': (
    credId: string,
    productId?: string,
  ) => OkResult<{ toolCount: number; tools: readonly McpToolSummary[] }> | McpNeedsOAuth
  'platform:mcpOAuthStart': (
    credId: string,
    options?: { clientId?: string; clientSecret?: string },
  ) => OkResult<{ toolCount: number }> | McpNeedsManualRegistration
  'platform:mcpListTools': (credId: string, productId?: string) => OkResult<{ tools: readonly MCPTool[] }>
  'platform:mcpListEndpoints': (credId: string) => McpEndpoint[]
  'platform:mcpAddEndpoint': (credId: string, productId: string, serverUrl: string) => McpEndpoint[]
  'platform:mcpRemoveEndpoint': (credId: string, productId: string) => McpEndpoint[]
  'platform:mcpCallTool': (
    credId: string,
    toolName: string,
    args: Readonly<Record<string, unknown>>,
    productId?: string,
  ) => OkResult<{ text: string; isError: boolean; content: readonly unknown[] }>
  'platform:listRestActions': (platformId: string) => RestAction[]
  'platform:listSpreadsheets': (credentialId: string) => OkResult<{ spreadsheets: readonly Spreadsheet[] }>
  'platform:listSheetNames': (
    credentialId: string,
    spreadsheetId: string,
  ) => OkResult<{ names: readonly string[] }>
}

export interface PlatformPushes {
  'platform:validityChanged': (change: ValidityChange) => void
}
