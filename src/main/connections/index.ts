export { registerConnectionHandlers } from './channels.ts'
export { listPlatformCredentials } from './credentials.ts'
