/*
 * Shows system notifications and, on a click, opens the main window and pushes the notification's
 * target to it. Each notification is held in a shared set from just before it is shown until it is
 * clicked or closed, whichever comes first.
 */
import { Notification } from 'electron'
import type { NotificationRequest, NotificationTarget } from '../../contract/index.ts'
import { push } from '../messages/index.ts'
import { getMainWindow, openMainWindow } from '../window/index.ts'

/** A notification that nobody holds loses its click. */
const shown = new Set<Notification>()

export function showNotification({ title, body, workflowId, runId, taskId }: NotificationRequest): void {
  const notification = new Notification({ title, body, silent: false })
  notification.on('click', () => {
    shown.delete(notification)
    openTarget({ workflowId, runId, taskId })
  })
  notification.on('close', () => shown.delete(notification))
  shown.add(notification)
  notification.show()
}

function openTarget(target: NotificationTarget): void {
  const window = getMainWindow()
  if (!window) return
  openMainWindow()
  push(window, 'app:notifClicked', target)
}
