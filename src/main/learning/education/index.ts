export { registerEducationHandlers } from './channels.ts'
export { listCurricula, listProposed } from './curricula.ts'
export { graduationPreconditions, listExhausted, listRuns } from './moduleRuns.ts'
