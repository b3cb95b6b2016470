export { getCapabilityQuerySummary } from './capabilityQueries.ts'
export { eventIn, tell } from './events.ts'
export {
  countChiefMessages,
  insertChiefMessage,
  listChiefMessages,
  listChiefMessagesBefore,
  noteActions,
  noteDecision,
  noteTaskStart,
} from './messages.ts'
export {
  deleteChiefSession,
  getMostRecentChiefSession,
  listChiefSessions,
  renameChiefSession,
} from './sessions.ts'
