export {
  beforeCalls,
  type FoundAction,
  findAction,
  findBareAction,
  screenReply,
  withBareCallTagged,
  withClosingTags,
  withoutTagFragment,
} from './calls.ts'
export { createReplyFilter, sanitizeForDisplay } from './display.ts'
export { disarmCalls, isCapabilityCalledIn, type Unquoted, withoutQuotedCalls } from './outside.ts'
