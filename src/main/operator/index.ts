export { getUser, type User } from './account.ts'
export { registerAuthHandlers } from './channels.ts'
