export { registerSearchHandlers } from './channels.ts'
export { getSearchProvider, SEARCH_PROVIDERS, type SearchProvider } from './providers.ts'
export { searchStatus, type WebSearchOutcome, type WebSearchResult, webSearch } from './webSearch.ts'
