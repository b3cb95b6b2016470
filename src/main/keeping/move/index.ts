export { registerMoveHandlers } from './channels.ts'
