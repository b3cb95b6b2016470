export { act } from './account.ts'
export { registerActingHandlers } from './channels.ts'
