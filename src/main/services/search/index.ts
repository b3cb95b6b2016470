export { registerSearchHandlers } from './channels.ts'
export { webSearch } from './webSearch.ts'
