export { registerVaultHandlers, startVaultMirror } from './channels.ts'
export { noteRestored } from './state.ts'
