export { listAvailable } from './available.ts'
export { dispatchDescriptor, executeApprovedDescriptor } from './dispatch.ts'
export { declineDescriptorToken, isApproved, isProposalOpen, settleSame } from './openProposals.ts'
export type { DispatchOutcome, SettledOutcome } from './outcomes.ts'
