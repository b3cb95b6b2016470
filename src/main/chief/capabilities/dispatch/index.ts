export { listAvailable } from './available.ts'
export { dispatchDescriptor, executeApprovedDescriptor } from './dispatch.ts'
export type { DispatchOutcome, SettledOutcome } from './outcomes.ts'
export { declineDescriptorToken, isProposalOpen } from './tokens.ts'
