export { agreeToMails, doubtOfAddresses, mayCarryAway, onlyReadIn } from './addresses.ts'
export { decide, type Facts, type Judgement } from './decide.ts'
export { handsOn, isUsersOwn } from './handsOn.ts'
