export { type CapabilityQuerySummary, getCapabilityQuerySummary } from './capabilityQueries.ts'
export { insertChiefMessage, listChiefMessages, listChiefMessagesBefore, parseActions } from './messages.ts'
export {
  deleteChiefSession,
  getMostRecentChiefSession,
  listChiefSessions,
  renameChiefSession,
} from './sessions.ts'
