/*
 * Binds running, approving, declining and auditing to `terminal:` request channels.
 */
import { request } from './members.ts'

export const terminal = {
  run: request('terminal:run'),
  approve: request('terminal:approve'),
  decline: request('terminal:decline'),
  audit: request('terminal:audit'),
}
