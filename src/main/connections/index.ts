export {
  type AccountCandidate,
  accountAlias,
  type CredentialChoice,
  chooseCredentialForAccount,
} from './accounts.ts'
export { registerConnectionHandlers } from './channels.ts'
export {
  addPlatformCredential,
  getPlatformCredential,
  listPlatformCredentials,
  markCredentialsStored,
  removePlatformCredential,
  renamePlatformCredential,
  updateMcpVerified,
  updatePlatformValidity,
} from './credentials.ts'
export {
  getMcpEndpoint,
  getMcpEndpointsForCredential,
  removeMcpEndpoint,
  setMcpTierConfirmed,
  upsertMcpEndpoint,
} from './endpoints.ts'
export { isSecretAddress } from './mcpAddress.ts'
