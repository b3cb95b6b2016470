export { broadcastToRenderer, push } from './pushes.ts'
export { onReport } from './reports.ts'
export {
  handle,
  handleOk,
  handleOr,
  handleSuccess,
  handleWithWindow,
  registeredChannels,
} from './requests.ts'
export { admitPage } from './senders.ts'
export { forUser } from './sentences.ts'
