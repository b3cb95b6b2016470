export { registerAuthHandlers } from './channels.ts'
