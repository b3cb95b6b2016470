export { awaitRestart, doAlone, expectAlone, standStill } from './alone.ts'
export { askBeforeTheEnd, mayClose, mayEnd } from './ending.ts'
export { inLine, unlessAborted } from './line.ts'
export {
  CANCELLED,
  cancelTask,
  doWork,
  endWithTask,
  expectWork,
  isAppBusy,
  isTaskUnderWay,
  workHere,
  workUnderWay,
} from './underWay.ts'
export { followWaits, tellWait, waitOf } from './waits.ts'
