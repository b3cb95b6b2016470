export { getValidAccessToken, isOnlyOnServer, withServiceToken } from './accessToken.ts'
export { emailIn } from './accounts.ts'
export { getPlatformById, nameOfService } from './catalogue.ts'
export { registerConnectionHandlers } from './channels.ts'
export { testConnection } from './check.ts'
export {
  accountAmongSeveral,
  getPlatformCredential,
  listNamedConnections,
  nameOfPlace,
  resetServerAddresses,
  updatePlatformValidity,
} from './credentials.ts'
export {
  getMcpEndpoint,
  getMcpEndpointsForCredential,
  noteUsed,
  setMcpTierConfirmed,
} from './endpoints.ts'
export {
  applyLabelToThread,
  checkForNewEmails,
  createGmailDraft,
  findGmailMessage,
  findGmailThreads,
  listGmailLabels,
  readGmailThread,
  readNewest,
  readReply,
} from './gmail/client.ts'
export type { EmailEvent } from './gmail/read.ts'
export {
  appendTextToDocument,
  changeDocument,
  createDocument,
  getDocument,
  replaceDocumentContent,
} from './google/docs.ts'
export { findFiles, isInBin, isOnlyShared } from './google/files.ts'
export {
  appendToSheet,
  clearSheetValues,
  createSpreadsheet,
  deleteLines,
  getSheetEntries,
  getSheetValues,
  getSpreadsheet,
  listSheetNames,
  listSpreadsheets,
  type Row,
  rangeOfSheet,
  readGrid,
  updateSheetValues,
  type ValueInput,
} from './google/sheets.ts'
export { type Item, itemsIn, listNameIn } from './items.ts'
export { askWithKey, type KeyedService } from './keyed.ts'
export { resolveMcpEndpointUrl } from './mcp/address.ts'
export { onServerGone } from './mcp/channels.ts'
export { callTool, disconnectAll, listTools } from './mcp/client.ts'
export { asUser } from './mcp/connection.ts'
export {
  dataIn,
  extractText,
  hasMorePages,
  isWrapped,
  knownIn,
  type McpToolResult,
  withRefusal,
} from './mcp/toolResult.ts'
export { readPages, toldAs } from './pagedLists.ts'
export { isAccessRefused, isAnswered, reasonOfRefusal, whenNotTooSoon } from './refusals.ts'
export { findCapability, GOOGLE_DEFAULTS, listCapabilities } from './rest/actions.ts'
export type { Capability } from './rest/capability.ts'
export { executeCapability, inputFor, requestWith } from './rest/execute.ts'
export { inUtc } from './rest/inText.ts'
export { readList, sizeFieldOf } from './rest/lists.ts'
export { isFromUser, readNews } from './rest/news.ts'
export { hasPlatformCredentialData } from './secrets.ts'
export { listConnectionsTo, listUsableConnections } from './usable.ts'
