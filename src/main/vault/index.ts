export { registerVaultHandlers, startVaultMirror } from './channels.ts'
export { forgetBaselines } from './state.ts'
