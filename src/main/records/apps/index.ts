export { registerAppHandlers } from './channels.ts'
