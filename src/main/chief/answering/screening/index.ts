export {
  beforeCalls,
  type FoundAction,
  findAction,
  findBareAction,
  screenReply,
  withBareAsBlock,
  withClosingTags,
  withoutTagFragment,
} from './calls.ts'
export { createScreen, sanitizeForDisplay } from './display.ts'
export { asData, isCalledIn, type Unquoted, unquoted } from './outside.ts'
