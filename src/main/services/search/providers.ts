import type { SearchProviderStatus } from '../../../contract/index.ts'
import { address } from '../../frame/addresses/index.ts'
import type { Outgoing } from '../../frame/http/index.ts'

export interface SearchProvider extends Omit<SearchProviderStatus, 'hasKey'> {
  /** The name under which its key is stored. */
  readonly keyId: string
  readonly request: (key: string, query: string, count: number) => Outgoing & { readonly url: string }
  /** Finds the list of results in the vendor's answer. */
  readonly results: (answer: SearchAnswer) => readonly FoundPage[] | undefined
}

/** The parts of the vendors' answers that are read. */
export interface SearchAnswer {
  readonly web?: { readonly results?: readonly FoundPage[] }
  readonly results?: readonly FoundPage[]
}

export interface FoundPage {
  readonly title?: string | null
  readonly url?: string
  readonly description?: string | null
  readonly content?: string | null
}

export const SEARCH_PROVIDERS: readonly SearchProvider[] = [
  {
    id: 'brave',
    label: 'Brave Search',
    keyId: 'search-brave',
    keyUrl: address('brave-search-keys'),
    request: (key, query, count) => ({
      url: `${address('brave-search')}/res/v1/web/search?q=${encodeURIComponent(query)}&count=${count}`,
      headers: { accept: 'application/json', 'accept-encoding': 'identity', 'x-subscription-token': key },
    }),
    results: answer => answer.web?.results,
  },
  {
    id: 'tavily',
    label: 'Tavily',
    keyId: 'search-tavily',
    keyUrl: address('tavily-keys'),
    request: (key, query, count) => ({
      url: `${address('tavily')}/search`,
      headers: { accept: 'application/json', authorization: `Bearer ${key}` },
      json: { query, max_results: count },
    }),
    results: answer => answer.results,
  },
]

export function getSearchProvider(id: string | null): SearchProvider | undefined {
  return SEARCH_PROVIDERS.find(provider => provider.id === id)
}
