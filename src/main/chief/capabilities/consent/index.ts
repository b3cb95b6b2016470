export { doubtOfAddresses, mayCarryAway, noteTextKept } from './addresses.ts'
export { decideOnAsking, type Facts, type Judgement } from './decide.ts'
export { handsOn, isUsersOwn } from './handsOn.ts'
