export { registerUpdateSettingHandlers } from './channels.ts'
export { startUpdater } from './start.ts'
