export { getCapabilityQuerySummary, noteCapabilityUse } from './capabilityQueries.ts'
export { eventIn, tell } from './events.ts'
export {
  completeLatest,
  countChiefMessages,
  insertChiefMessage,
  listBegun,
  listChiefMessages,
  listChiefMessagesBefore,
  noteDecision,
  noteTaskStart,
} from './messages.ts'
export { withNames } from './names.ts'
export {
  deleteChiefSession,
  getMostRecentChiefSession,
  listChiefSessions,
  renameChiefSession,
} from './sessions.ts'
