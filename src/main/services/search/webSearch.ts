import type { Requests, SuccessResult } from '../../../contract/index.ts'
import { getSearchConfig } from '../../frame/settings/index.ts'
import { firstWords } from '../../frame/text/index.ts'
import { getApiKey } from '../../models/keys/index.ts'
import { httpsJson } from './httpsJson.ts'
import {
  type FoundPage,
  getSearchProvider,
  SEARCH_PROVIDERS,
  type SearchAnswer,
  type SearchProvider,
} from './providers.ts'

export interface WebSearchResult {
  readonly title: string
  readonly url: string
  readonly description: string
}

export type WebSearchOutcome = SuccessResult<{ readonly results: readonly WebSearchResult[] }>

const DEFAULT_COUNT = 5
const MAX_RESULTS = 8
/** The statuses that mean a wrong key. 422 is one vendor's own. */
const REFUSED_KEY = [401, 403, 422]
const SETTINGS = '(Settings → Connections → Web Search)'

/** Asks the search provider that the user selected. A failure is an outcome, too. */
export async function webSearch(
  query: string,
  { count = DEFAULT_COUNT }: { readonly count?: number } = {},
): Promise<WebSearchOutcome> {
  const text = query.trim()
  if (!text) return failed('empty query')
  const provider = selectedProvider()
  if (!provider) return failed(`NO_SEARCH_PROVIDER — no web-search provider is selected ${SETTINGS}`)
  const key = getApiKey(provider.keyId)
  if (!key) return failed(`NO_SEARCH_KEY — no API key is configured for ${provider.label} ${SETTINGS}`)
  return searchWith(provider, key, asTaken(text), Math.min(Math.max(Math.trunc(count) || 1, 1), MAX_RESULTS))
}

export function searchWith(
  { label, request, results }: SearchProvider,
  key: string,
  query: string,
  count: number,
): Promise<WebSearchOutcome> {
  const { url, ...outgoing } = request(key, query, count)
  return httpsJson(url, { ...outgoing, service: label }, (body, status) => {
    if (REFUSED_KEY.includes(status)) {
      return failed(
        `${label} HTTP ${status} — the API key was rejected; check it in Settings → Connections → Web Search`,
      )
    }
    if (status === 429) {
      return failed(
        `${label} HTTP 429 — too many searches; wait a moment, or see whether your plan is used up`,
      )
    }
    if (status !== 200) return failed(`${label} HTTP ${status}`)
    const found = results(JSON.parse(body) as SearchAnswer) ?? []
    return {
      success: true,
      results: found
        .filter(({ url }) => typeof url === 'string' && url)
        .slice(0, count)
        .map(toResult),
    }
  })
}

export function searchStatus(): Awaited<ReturnType<Requests['websearch:status']>> {
  return {
    selectedId: selectedProvider()?.id ?? null,
    providers: SEARCH_PROVIDERS.map(({ id, label, keyUrl, keyId }) => ({
      id,
      label,
      keyUrl,
      hasKey: getApiKey(keyId) !== null,
    })),
  }
}

/** What every provider takes: longer queries are refused, by one of them as it refuses a wrong key. */
const MOST_WORDS = 50
const MOST_SIGNS = 400

const asTaken = (query: string): string => firstWords(query.split(/\s+/, MOST_WORDS).join(' '), MOST_SIGNS)

const selectedProvider = () => getSearchProvider(getSearchConfig().searchProviderId)

const failed = (error: string) => ({ success: false, error }) as const

function toResult({ title, url = '', description, content }: FoundPage): WebSearchResult {
  return { title: withoutTags(title), url, description: withoutTags(description ?? content) }
}

/**
 * A text without tags. If nothing closes a "<" it stays, with what follows it; it is matched all the same, since
 * looking for its end again and again would take forever.
 */
function withoutTags(text: string | null | undefined): string {
  return (text ?? '').replace(/<[^>]+(>|$)/g, (run, end) => (end ? '' : run))
}
