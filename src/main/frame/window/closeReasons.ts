import type { BrowserWindow } from 'electron'

export type CloseReason = 'user-controls' | 'programmatic'

const pending = new WeakMap<BrowserWindow, CloseReason>()

/** Says why a window is about to be closed, so that the log can tell it from a loss. */
export function markPendingClose(window: BrowserWindow, reason: CloseReason): void {
  pending.set(window, reason)
}

export function consumePendingCloseReason(window: BrowserWindow): CloseReason | 'unexplained' {
  const reason = pending.get(window) ?? 'unexplained'
  pending.delete(window)
  return reason
}
