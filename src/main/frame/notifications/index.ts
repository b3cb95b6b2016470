import { app, Notification } from 'electron'
import type { NotificationRequest, NotificationTarget } from '../../../contract/index.ts'
import { NOTICES_PREF } from '../../../contract/notices.ts'
import { handle, push } from '../messages/index.ts'
import { getAppPref, setAppPref } from '../storage/index.ts'
import { getMainWindow, openMainWindow } from '../window/index.ts'

export function registerNotificationHandlers(): void {
  handle('app:sendNotification', request => {
    showNotification(request)
    return { ok: true, badgeCount: getBadgeCount() }
  })
  handle('app:setBadgeCount', count => {
    setBadgeCount(count)
    return { ok: true }
  })
}

const COUNT = 'notifBadgeCount'

const getBadgeCount = (): number => Number.parseInt(getAppPref(COUNT) ?? '', 10) || 0

/** Stores the number for the application's badge, and shows it if the system has a place for it. */
function setBadgeCount(count: number): void {
  if (!Number.isSafeInteger(count)) throw new TypeError('The badge shows whole numbers')
  const shown = Math.max(0, count)
  setAppPref(COUNT, String(shown))
  app.setBadgeCount(shown)
}

/** The notifications that can still be clicked. They have to be referenced, or a click on them is lost. */
const shown = new Set<Notification>()

export function showNotification(request: NotificationRequest): void {
  const { title, body, workflowId, runId, taskId } = request
  const notification = new Notification({ title, body, silent: false })
  notification.on('click', () => {
    shown.delete(notification)
    openTarget({ workflowId, runId, taskId })
  })
  notification.on('close', ({ reason }) => {
    // On Windows only the banner has gone, and the notification is still in the list of those that were missed.
    if (reason !== 'timedOut') shown.delete(notification)
  })
  notification.on('failed', (_event, error) => {
    shown.delete(notification)
    console.warn(`[Notifications] “${title}” could not be shown: ${error}`)
    push(getMainWindow(), 'app:notifFailed', request)
  })
  shown.add(notification)
  notification.show()
}

/** Notifies the user of what the main window would, if there were one. On macOS and Windows, DuvevOV goes on without it. */
export function notifyWithoutWindow(request: NotificationRequest): void {
  if (getMainWindow() || getAppPref(NOTICES_PREF) !== '1') return
  try {
    showNotification(request)
  } catch (error) {
    console.warn(`[Notifications] “${request.title}” could not be shown:`, error)
  }
}

function openTarget(target: NotificationTarget): void {
  const window = getMainWindow()
  openMainWindow()
  push(window, 'app:notifClicked', target)
}
