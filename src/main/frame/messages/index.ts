export { handleOk, handleSuccess } from './outcomes.ts'
export { broadcastToRenderer, push } from './pushes.ts'
export { onReport, onReportWithWindow } from './reports.ts'
export {
  handle,
  handleOr,
  handleWithWindow,
  registeredChannels,
} from './requests.ts'
export { admitPage } from './senders.ts'
