export {
  armJoin,
  findArmedByEvent,
  getArmedJoin,
  joinTimes,
  listArmedJoins,
  updateArmedJoinStatus,
} from './armedJoins.ts'

export { isWholeDay } from './calendar/events.ts'
export { listCalendarMeetings, listOtherCalendars, NO_CALENDAR } from './calendar/index.ts'
export { type CalendarRange, isNamedDay } from './calendar/range.ts'
export { isSameMeeting } from './calendar/same.ts'
export { registerMeetingIpc } from './channels.ts'
export { checkJoins } from './joins.ts'
export type { MeetingQuestion } from './questions.ts'
export { endInterruptedMeetings } from './recovery.ts'
