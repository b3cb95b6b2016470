export { registerRestoreHandlers } from './channels.ts'
