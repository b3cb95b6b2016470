import { BrowserWindow } from 'electron'
import type { Pushes } from '../../../contract/index.ts'
import { isAdmitted } from './senders.ts'

/**
 * Sends a message to one window's page. If the window is gone nothing happens, since a push must never fail what has
 * caused it.
 */
export function push<C extends keyof Pushes>(
  window: BrowserWindow | null | undefined,
  channel: C,
  ...payload: Parameters<Pushes[C]>
): void {
  if (!window || window.isDestroyed() || window.webContents.isDestroyed()) return
  window.webContents.send(channel, ...payload)
}

/** Sends a message to every open page of our own. */
export function broadcastToRenderer<C extends keyof Pushes>(
  channel: C,
  ...payload: Parameters<Pushes[C]>
): void {
  for (const window of BrowserWindow.getAllWindows()) {
    if (isAdmitted(window.webContents)) push(window, channel, ...payload)
  }
}
