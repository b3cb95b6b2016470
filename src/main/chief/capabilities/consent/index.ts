export { handsOn, isUsersOwn, ownWordsOf, whyAsk } from './asks.ts'
export { INSTEAD } from './risks.ts'
export { isByStrangers } from './strangers.ts'
export { isActionNamedIn, isNamedIn } from './words.ts'
