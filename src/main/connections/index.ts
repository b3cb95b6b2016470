export { withServiceToken } from './accessToken.ts'
export { getPlatformById, nameOfService } from './catalogue.ts'
export { registerConnectionHandlers } from './channels.ts'
export { getPlatformCredential, listNamedConnections, listUsableConnections } from './credentials.ts'
export { getMcpEndpoint, setMcpTierConfirmed } from './endpoints.ts'
export {
  applyLabelToThread,
  createGmailDraft,
  findGmailThreads,
  getGmailThread,
  listGmailLabels,
} from './gmail/client.ts'
export { appendTextToDocument, createDocument, getDocument, replaceDocumentContent } from './google/docs.ts'
export {
  appendToSheet,
  clearSheetValues,
  createSpreadsheet,
  getSheetValues,
  getSpreadsheet,
  listSheetNames,
  listSpreadsheets,
  rangeOfSheet,
  updateSheetValues,
  type ValueInput,
} from './google/sheets.ts'
export { askWithKey } from './keyed.ts'
export { resolveMcpEndpointUrl } from './mcp/address.ts'
export { callTool, disconnectAll, listTools } from './mcp/client.ts'
export { asUser } from './mcp/connection.ts'
export { extractText, type McpToolResult } from './mcp/toolResult.ts'
export { isAnswered, isTooFast, reasonOf } from './refusals.ts'
export {
  findCapability,
  formatPlatformResult,
  GOOGLE_DEFAULTS,
  getRestActionSafety,
  listCapabilities,
  listRestActions,
} from './rest/actions.ts'
export type { Capability, CapabilityResult, PlatformResult } from './rest/capability.ts'
export { callCapability, executeCapability, type Input, inputFor, requestWith } from './rest/execute.ts'
export { hasPlatformCredentialData } from './secrets.ts'
