export { getPlatformById, nameOfService } from './catalogue.ts'
export { registerConnectionHandlers } from './channels.ts'
export { getPlatformCredential, listNamedConnections, listUsableConnections } from './credentials.ts'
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
export { disconnectAll } from './mcp/client.ts'
export {
  findCapability,
  formatPlatformResult,
  GOOGLE_DEFAULTS,
  getRestActionSafety,
  listRestActions,
} from './rest/actions.ts'
export type { Capability, CapabilityResult, PlatformResult } from './rest/capability.ts'
export { executeCapability, type Input, inputFor } from './rest/execute.ts'
