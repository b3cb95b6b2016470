export { registerVaultHandlers, startVaultMirror } from './channels.ts'
export { getVaultPath, noteRestored } from './state.ts'
