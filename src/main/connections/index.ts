export { registerConnectionHandlers } from './channels.ts'
export { listNamedConnections, listUsableConnections } from './credentials.ts'
export { disconnectAll } from './mcp/client.ts'
