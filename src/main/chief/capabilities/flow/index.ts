export { compileFlow } from './compile.ts'
export { captureDirFor } from './pictures.ts'
export { type PlayerRunResult, registerPlayerBridge, runFlowOnRenderer } from './player.ts'
