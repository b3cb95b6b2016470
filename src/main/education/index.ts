export { registerEducationHandlers } from './channels.ts'
export { listCurricula, listProposed } from './curricula.ts'
