export { awaitRestart, doAlone, expectAlone } from './alone.ts'
export { askBeforeTheEnd, mayEnd } from './ending.ts'
export { inLine, unlessAborted } from './line.ts'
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
