export { askBeforeTheEnd, mayEnd } from './ending.ts'
export { cancelTask, doWork, isAppBusy, isTaskUnderWay, type Work } from './underWay.ts'
