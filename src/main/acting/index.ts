export { act } from './act.ts'
export { registerActingHandlers } from './channels.ts'
