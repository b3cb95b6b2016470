export { registerEducationHandlers } from './channels.ts'
export { listCurricula, listProposed } from './curricula.ts'
export { listExhausted } from './moduleRuns.ts'
