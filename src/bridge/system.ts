/*
 * Binds a ping, a test dispatch and the pause state to `system:` request channels.
 */
import { request } from './members.ts'

export const system = {
  ping: request('system:ping'),
  testDispatch: request('system:testDispatch'),
  getPauseState: request('system:getPauseState'),
  setPauseState: request('system:setPauseState'),
}
