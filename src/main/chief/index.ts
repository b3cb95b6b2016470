export { registerChiefHandlers } from './channels/index.ts'
export { type ChiefTurnResult, chiefChatFull } from './turn/index.ts'
