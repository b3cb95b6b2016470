export { askBeforeTheEnd, mayEnd } from './ending.ts'
export {
  CANCELLED,
  cancelTask,
  doWork,
  endWithTask,
  isAppBusy,
  isTaskUnderWay,
  type Work,
} from './underWay.ts'
