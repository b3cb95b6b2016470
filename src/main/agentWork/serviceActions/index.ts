export { act } from './account.ts'
export { effectOf } from './action.ts'
export { registerActingHandlers } from './channels.ts'
export type { Change } from './job.ts'
