export { approvalsChanged } from './changed.ts'
export { registerApprovalHandlers } from './channels.ts'
export { indexApproval } from './entries.ts'
export {
  listWaiting,
  pendingCount,
  registerEphemeral,
  registerWaiting,
  removeEphemeral,
  type Subject,
} from './list.ts'
export { addAcquisitionSet, listOpenSets } from './sets.ts'
