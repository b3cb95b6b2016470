export { act } from './act.ts'
export { registerActingHandlers } from './channels.ts'
export { inLine } from './line.ts'
