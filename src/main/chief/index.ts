export { registerChiefHandlers } from './channels/index.ts'
export { answerInMeeting } from './meeting.ts'
