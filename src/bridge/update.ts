/*
 * Joins requests about updates with two subscriptions for news of them.
 */
import { report, request, subscription } from './members.ts'

/**
 * `restartNow` is a report, unlike the other outgoing members, which are requests.
 */
export const update = {
  onReady: subscription('update:ready'),
  restartNow: report('update:restartNow'),
  onAvailable: subscription('update:available'),
  download: request('update:download'),
  check: request('update:check'),
  getAutoUpdate: request('update:getAutoUpdate'),
  setAutoUpdate: request('update:setAutoUpdate'),
}
