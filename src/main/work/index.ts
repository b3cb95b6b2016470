export { awaitRestart, doAlone, expectAlone } from './alone.ts'
export { askBeforeTheEnd, mayEnd } from './ending.ts'
export {
  CANCELLED,
  cancelTask,
  doWork,
  endWithTask,
  isAppBusy,
  isTaskUnderWay,
  type Work,
  workUnderWay,
} from './underWay.ts'
