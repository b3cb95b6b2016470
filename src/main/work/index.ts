export { askBeforeTheEnd, mayEnd } from './ending.ts'
export { CANCELLED, cancelTask, doWork, isAppBusy, isTaskUnderWay, type Work } from './underWay.ts'
