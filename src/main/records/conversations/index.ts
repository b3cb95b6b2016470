export { getCapabilityQuerySummary, noteCapabilityUse } from './capabilityQueries.ts'
export { eventIn, eventMessage } from './events.ts'
export {
  completeLatest,
  countChiefMessages,
  forgetMeeting,
  insertChiefMessage,
  insertWhenRoom,
  listBegun,
  listChiefMessages,
  listChiefMessagesBefore,
  listUserMessagesWith,
  listWithDeeds,
  noteDecision,
  noteDeeds,
  noteTaskStart,
  settleMeeting,
  tellMeeting,
  workOfGoal,
} from './messages.ts'
export { withNames } from './names.ts'
export {
  deleteChiefSession,
  getMostRecentChiefSession,
  listChiefSessions,
  renameChiefSession,
  wasDeleted,
} from './sessions.ts'
