export { listPlatformCredentials, registerConnectionHandlers } from './credentials.ts'
