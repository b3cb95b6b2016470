export { act } from './account.ts'
export { saysOverwriting } from './action.ts'
export { registerActingHandlers } from './channels.ts'
export type { Change } from './job.ts'
