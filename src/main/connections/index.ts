export { getPlatformById } from './catalogue.ts'
export { registerConnectionHandlers } from './channels.ts'
export { listPlatformCredentials } from './credentials.ts'
