import type { ProviderConfig, ProviderUsage, ProviderVendor } from '../../../contract/index.ts'
import { address } from '../../frame/addresses/index.ts'
import { forUser } from '../../frame/errors/index.ts'
import { getJson } from '../../frame/http/index.ts'

const TIMEOUT_MS = 15_000

type Asked = Pick<ProviderConfig, 'id' | 'name' | 'vendor' | 'type'> & { readonly apiKey?: string | null }
type Live = Extract<ProviderUsage, { status: 'live' }>
type Figures = Omit<Live, 'providerId' | 'providerName' | 'vendor' | 'status'>

/** The vendors that tell a program what was used; the others show it on their own pages only. */
const READERS: Readonly<Partial<Record<ProviderVendor, (key: string) => Promise<Figures>>>> = {
  openai: fetchOpenAIUsage,
  openrouter: fetchOpenRouterUsage,
}

/** How much each provider has been used, in the given order; all vendors are asked at once. */
export function fetchAllUsage(providers: readonly Asked[]): Promise<ProviderUsage[]> {
  return Promise.all(providers.map(fetchUsage))
}

async function fetchUsage({ id, name, vendor, type, apiKey }: Asked): Promise<ProviderUsage> {
  const provider = { providerId: id, providerName: name, vendor }
  if (type === 'local') return { ...provider, status: 'local' }
  const read = READERS[vendor]
  if (!read) return { ...provider, status: 'console' }
  if (!apiKey) return { ...provider, status: 'error', error: 'No API key' }
  try {
    return { ...provider, status: 'live', ...(await read(apiKey)) }
  } catch (error) {
    return { ...provider, status: 'error', error: forUser(error, `usage of ${vendor}`) }
  }
}

interface OpenAIUsage {
  readonly data?: readonly {
    readonly n_requests?: number
    readonly n_context_tokens_total?: number
    readonly n_generated_tokens_total?: number
  }[]
}

async function fetchOpenAIUsage(key: string): Promise<Figures> {
  const today = new Date().toISOString().slice(0, 10)
  const { data = [] } = await getJson<OpenAIUsage>(`${address('openai')}/v1/usage?date=${today}`, {
    service: 'OpenAI',
    headers: { authorization: `Bearer ${key}` },
    timeoutMs: TIMEOUT_MS,
  })
  let requestsToday = 0
  let tokensToday = 0
  for (const { n_requests = 0, n_context_tokens_total = 0, n_generated_tokens_total = 0 } of data) {
    requestsToday += n_requests
    tokensToday += n_context_tokens_total + n_generated_tokens_total
  }
  return { requestsToday, tokensToday }
}

interface OpenRouterKey {
  /** Null for a key without a limit. */
  readonly data?: { readonly limit?: number | null; readonly usage?: number }
}

async function fetchOpenRouterUsage(key: string): Promise<Figures> {
  const { data = {} } = await getJson<OpenRouterKey>(`${address('openrouter')}/api/v1/auth/key`, {
    service: 'OpenRouter',
    headers: { authorization: `Bearer ${key}`, 'http-referer': 'DuvevOV' },
    timeoutMs: TIMEOUT_MS,
  })
  const { limit = 0, usage = 0 } = data
  const remaining = limit === null ? {} : { creditsRemaining: limit - usage }
  return { ...remaining, creditsUsed: usage, currency: 'USD' }
}
