import type { OkResult, SuccessResult } from './results.ts'
import type { ShortText } from './texts.ts'
import type { ModelInfo, ProviderVendor } from './vendors.ts'

export type ProviderType = 'cloud' | 'local'

export interface ProviderConfig {
  readonly id: string
  readonly vendor: ProviderVendor
  readonly name: ShortText
  readonly type: ProviderType
  /** Null for the vendor's own address. */
  readonly baseUrl: string | null
  readonly defaultModel: ShortText
  readonly enabled: boolean
  /** The provider's place in the order of preference. The lowest comes first. */
  readonly rank: number
  readonly createdAt: string
  readonly updatedAt: string
}

/** Why a provider has refused all work, and when. */
export interface ProviderRefusal {
  readonly fault: 'key' | 'credit'
  readonly at: string
}

export interface ListedProvider extends ProviderConfig {
  /** Set until the provider answers again. */
  readonly refusal?: ProviderRefusal
}

/** The host of a server on this computer. A provider there counts as local, and needs no key. */
export const THIS_COMPUTER = /^(localhost|.+\.localhost|127(\.\d+){3}|\[::1\])$/

const DOMAIN = /\.(?!local$|lan$|internal$)[a-z]{2,}$/i

/**
 * The full address that a user means. Without a scheme it is https, so that the key is encrypted, but http for servers
 * nearby, since most have no encryption.
 */
export function wholeAddress(typed: string): string {
  const address = typed.trim()
  const host = URL.parse(`http://${address}`)?.hostname
  if (!host || /^[a-z]+:\/\//i.test(address)) return address
  return `${DOMAIN.test(host) && !THIS_COMPUTER.test(host) ? 'https' : 'http'}://${address}`
}

export type NewProviderInput = Pick<ProviderConfig, 'vendor' | 'name' | 'type' | 'defaultModel' | 'enabled'> &
  Partial<Pick<ProviderConfig, 'baseUrl'>>

/** Absent fields keep their value. */
export type ProviderPatch = Partial<Pick<ProviderConfig, 'name' | 'baseUrl' | 'defaultModel' | 'enabled'>>

/**
 * Why a provider couldn't answer. "key": missing or refused. "credit": used up. "model": it doesn't have that.
 * "length": the text is too long. "busy": it takes no requests for now. "absent": nothing runs at its address.
 * "unreachable": the address can't be reached.
 */
export type ProviderFault =
  'key' | 'credit' | 'model' | 'length' | 'busy' | 'absent' | 'unreachable' | 'other'

/** Whether a provider answers. If not, `error` is a sentence for the user, and `reason` a code for the page. */
export interface ProviderTest {
  readonly available: boolean
  readonly error?: string
  readonly reason?: ProviderFault
}

type ProviderParty = Pick<ProviderConfig, 'id' | 'name' | 'vendor' | 'type'>

/** How long the user has for their answer. After that, it counts as a no. */
export const CONSENT_WAIT_MS = 300_000

/** Work is about to move from a provider on this computer to one that costs money, so the user is asked. */
export interface ConsentRequired {
  readonly from: ProviderParty
  readonly to: ProviderParty
  readonly reason: 'local-to-paid'
  readonly caller: string
}

interface UsageOf<Status extends string> {
  readonly providerId: string
  readonly providerName: string
  readonly vendor: ProviderVendor
  readonly status: Status
}

/** How much a provider was used. "console" means that the vendor only shows that on its own pages. */
export type ProviderUsage =
  | UsageOf<'local' | 'console'>
  | (UsageOf<'error'> & { readonly error: string })
  | (UsageOf<'live'> & {
      readonly requestsToday?: number
      readonly tokensToday?: number
      readonly creditsRemaining?: number
      readonly creditsUsed?: number
      readonly currency?: 'USD'
    })

export interface SearchProviderStatus {
  readonly id: string
  readonly label: string
  /** The page on which users get a key. */
  readonly keyUrl: string
  readonly hasKey: boolean
}

export interface ProviderRequests {
  'provider:add': (config: NewProviderInput, apiKey?: string) => ProviderConfig
  'provider:remove': (id: string) => boolean
  'provider:list': () => ListedProvider[]
  /** With a new key, all of it is stored or nothing. */
  'provider:update': (id: string, patch: ProviderPatch, apiKey?: string) => ProviderConfig | null
  /** The user has cancelled what they had entered for a provider or the voice, or for a new provider. */
  'provider:callOff': (id?: string) => void
  'provider:setKey': (id: string, apiKey: string) => true
  /** What protects keys and credentials on this system, worded as a part of a sentence. */
  'provider:keyProtection': () => string
  'provider:hasKey': (id: string) => boolean
  'provider:test': (id: string) => ProviderTest
  'provider:listModels': (id: string) => ModelInfo[]
  'providers:setDefaultModel': (payload: { providerId: string; model: ShortText }) => OkResult
  'provider:reorder': (orderedIds: readonly string[]) => OkResult

  'dashboard:getUsage': () => ProviderUsage[]

  'websearch:status': () => {
    selectedId: string | null
    providers: readonly SearchProviderStatus[]
  }
  'websearch:setKey': (providerId: string, key: ShortText) => SuccessResult
  'websearch:select': (providerId: string) => SuccessResult
  'websearch:clearKey': (providerId: string) => { success: true }
}

export interface ProviderReports {
  'provider:consentResponse': (answer: { approved: boolean }) => void
}

export interface ProviderPushes {
  'provider:consentRequired': (consent: ConsentRequired) => void
}
