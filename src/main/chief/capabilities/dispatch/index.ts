export { listAvailable } from './available.ts'
export { dispatchDescriptor, executeApprovedDescriptor } from './dispatch.ts'
export { tellLostHandovers } from './handedOver.ts'
export {
  actionAsked,
  declineDescriptorToken,
  isApproved,
  isProposalOpen,
  settledByAnswer,
  settleSame,
  textAsked,
  workAskedOf,
} from './openProposals.ts'
export type { DispatchOutcome, SettledOutcome } from './outcomes.ts'
