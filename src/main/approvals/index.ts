export { approvalsChanged } from './changed.ts'
export { registerApprovalHandlers } from './channels.ts'
export { registerEphemeral, removeEphemeral } from './list.ts'
export { addAcquisitionSet, listOpenSets } from './sets.ts'
