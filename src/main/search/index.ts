export { registerSearchHandlers } from './channels.ts'
export { canSearchWeb, webSearch } from './webSearch.ts'
