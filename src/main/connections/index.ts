export { getPlatformById, nameOfService } from './catalogue.ts'
export { registerConnectionHandlers } from './channels.ts'
export { getPlatformCredential, listNamedConnections, listUsableConnections } from './credentials.ts'
export { disconnectAll } from './mcp/client.ts'
