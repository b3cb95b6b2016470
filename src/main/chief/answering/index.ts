export { registerChiefHandlers } from './channels/index.ts'
export { endInterruptedActions } from './channels/proposals.ts'
export { answerInMeeting } from './meeting.ts'
