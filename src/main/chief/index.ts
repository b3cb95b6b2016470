export { registerChiefHandlers } from './channels/index.ts'
