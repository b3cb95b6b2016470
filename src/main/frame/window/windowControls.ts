import type { BrowserWindow } from 'electron'
import { handleWithWindow, push } from '../messages/index.ts'
import { markPendingClose } from './closeReasons.ts'

export function toggleMaximize(window: BrowserWindow): void {
  if (window.isMaximized()) window.unmaximize()
  else window.maximize()
}

/** Serves the buttons of a title bar; each request acts on the window whose page sent it. */
export function registerWindowControlHandlers(): void {
  handleWithWindow('window:minimize', window => window?.minimize())
  handleWithWindow('window:maximizeToggle', window => {
    if (window) toggleMaximize(window)
  })
  handleWithWindow('window:close', window => {
    if (!window) return
    markPendingClose(window, 'user-controls')
    window.close()
  })
  handleWithWindow('window:isMaximized', window => window?.isMaximized() ?? false)
}

/** Tells a page whenever its window is maximised or restored, whatever caused it. */
export function attachWindowControlEvents(window: BrowserWindow): void {
  window.on('maximize', () => push(window, 'window:maximizedChanged', true))
  window.on('unmaximize', () => push(window, 'window:maximizedChanged', false))
}
