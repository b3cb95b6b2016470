export { explainedFailure, failureIn, isPassingFailure, VendorFailure } from './adapters/failures.ts'
export type { ChatMessage, ChatRequest, EarlyEnd, ProviderAdapter, Usage } from './adapters/index.ts'
export { isTooLong, isUnanswered } from './adapters/index.ts'
export { isNamedCloud } from './adapters/knownModels.ts'
export { CALL_MARKS } from './adapters/messages.ts'
export { silenceLimit } from './adapters/silence.ts'
export { registerProviderHandlers } from './channels.ts'
export { waitForConsent } from './consent.ts'
export { countUse } from './counting.ts'
export { runsInCloud } from './currentModel.ts'
export {
  answerWithFailover,
  type CallOptions,
  callWithFailover,
  chatWith,
  chooseTool,
  type ModelRequest,
} from './failover.ts'
export { type Given, isObject, objectIn } from './objectIn.ts'
export { noteOutcome, refusedAll } from './refusing.ts'
export { providerRegistry } from './registry.ts'
export {
  chooseProvider,
  isLimited,
  keptFrom,
  keptFromSome,
  type ProviderResolution,
  resolveProvider,
  shownTogether,
  type Whose,
  type WorkOptions,
} from './resolver.ts'
export {
  choosingAnew,
  GoneMeanwhile,
  isProviderGone,
  onBehalfOf,
  type Patience,
  patienceHere,
  untilTaken,
  whileAwake,
  wholeOnceTaken,
} from './waiting.ts'
