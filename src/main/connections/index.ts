export { registerConnectionHandlers } from './channels.ts'
export { listNamedConnections } from './credentials.ts'
export { disconnectAll } from './mcp/client.ts'
