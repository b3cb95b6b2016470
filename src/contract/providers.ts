import type { OkResult, SuccessResult } from './results.ts'
import type { ShortText } from './texts.ts'
import type { ModelInfo, ProviderVendor } from './vendors.ts'

export type ProviderType = 'cloud' | 'local'

export interface ProviderConfig {
  readonly id: string
  readonly vendor: ProviderVendor
  readonly name: ShortText
  readonly type: ProviderType
  /** Null: the vendor's own address. */
  readonly baseUrl: string | null
  readonly defaultModel: ShortText
  readonly enabled: boolean
  /** The place in the order of preference, lower first. */
  readonly rank: number
  readonly createdAt: string
  readonly updatedAt: string
}

/** What a provider has refused all work for, and when. */
export interface ProviderRefusal {
  readonly fault: 'key' | 'credit'
  readonly at: string
}

export interface ListedProvider extends ProviderConfig {
  /** Until it answers again. */
  readonly refusal?: ProviderRefusal
}

/** The host in the address of a server on this computer. One of the user's own is local then, and needs no key. */
export const THIS_COMPUTER = /^(localhost|.+\.localhost|127(\.\d+){3}|\[::1\])$/

const DOMAIN = /\.(?!local$|lan$|internal$)[a-z]{2,}$/i

/** An address as its user means it. A key goes into the world encrypted; most servers nearby can't do that. */
export function wholeAddress(typed: string): string {
  const address = typed.trim()
  const host = URL.parse(`http://${address}`)?.hostname
  if (!host || /^[a-z]+:\/\//i.test(address)) return address
  return `${DOMAIN.test(host) && !THIS_COMPUTER.test(host) ? 'https' : 'http'}://${address}`
}

/** A provider that agents may still have on their lists. */
export type RemovedProvider = Pick<ProviderConfig, 'id' | 'name'>

export type NewProviderInput = Pick<ProviderConfig, 'vendor' | 'name' | 'type' | 'defaultModel' | 'enabled'> &
  Partial<Pick<ProviderConfig, 'baseUrl'>>

/** An absent field keeps its value. */
export type ProviderPatch = Partial<Pick<ProviderConfig, 'name' | 'baseUrl' | 'defaultModel' | 'enabled'>>

/**
 * What stood in the way of a provider's answer: its key is missing or refused, the credit there is used up, it doesn't
 * have the model, the text is too long for it, it takes no more requests for now, nothing runs at its address, or that
 * can't be reached.
 */
export type ProviderFault =
  'key' | 'credit' | 'model' | 'length' | 'busy' | 'absent' | 'unreachable' | 'other'

/** Whether the provider answers; if not, `error` is a sentence for the user, and `reason` the same for the page. */
export interface ProviderTest {
  readonly available: boolean
  readonly error?: string
  readonly reason?: ProviderFault
}

type ProviderParty = Pick<ProviderConfig, 'id' | 'name' | 'vendor' | 'type'>

/** For how long the user is asked; silence is a no. */
export const CONSENT_WAIT_MS = 300_000

/** A call is about to move from a provider on this computer to one that costs money. */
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

/** "console": the vendor shows its figures on its own pages only. */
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
  /** The page on which the vendor hands out keys. */
  readonly keyUrl: string
  readonly hasKey: boolean
}

export interface ProviderRequests {
  'provider:add': (config: NewProviderInput, apiKey?: string) => ProviderConfig
  'provider:remove': (id: string) => boolean
  'provider:list': () => ListedProvider[]
  'provider:listRemoved': () => RemovedProvider[]
  'provider:update': (id: string, patch: ProviderPatch) => ProviderConfig | null
  'provider:setKey': (id: string, apiKey: string) => true
  /** What protects keys and credentials on this system, as a part of a sentence. */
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
