/*
 * Registers the message handlers for notifications: one raises the stored badge count before it
 * shows the notification, the other sets the count directly.
 */
import { handle } from '../messages/index.ts'
import { getBadgeCount, setBadgeCount } from './badge.ts'
import { showNotification } from './notify.ts'

export function registerNotificationHandlers(): void {
  handle('app:sendNotification', request => {
    const badgeCount = getBadgeCount() + 1
    setBadgeCount(badgeCount)
    showNotification(request)
    return { ok: true, badgeCount }
  })
  handle('app:setBadgeCount', count => {
    setBadgeCount(count)
    return { ok: true }
  })
}
