export { actionLogSection, agentGiven } from './actionLog.ts'
export {
  type CapabilityDescriptor,
  type CapabilityParams,
  type DescriptorParam,
  getDescriptor,
  isSingleControl,
  listDescriptors,
} from './catalogue/index.ts'
export { handsOn, isUsersOwn, type Judgement } from './consent/index.ts'
export type { DispatchContext, Heard } from './context.ts'
export {
  actionAsked,
  type DispatchOutcome,
  declineDescriptorToken,
  dispatchDescriptor,
  executeApprovedDescriptor,
  isApproved,
  isProposalOpen,
  listAvailable,
  type SettledOutcome,
  settledByAnswer,
  settleSame,
  tellLostHandovers,
  textAsked,
  workAskedOf,
} from './dispatch/index.ts'
export { failsInOthersWords, quotesOthers } from './envelope.ts'
export { registerPlayerBridge } from './flow/index.ts'
