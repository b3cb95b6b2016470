import { app, type BrowserWindow, type BrowserWindowConstructorOptions } from 'electron'
import { openPageWindow, type PageWindow } from './pageWindow.ts'
import { attachRendererLogForwarder } from './rendererLogs.ts'

const LOOK: BrowserWindowConstructorOptions = {
  show: false,
  frame: false,
  transparent: true,
  backgroundColor: '#00000000',
  hasShadow: false,
  resizable: false,
  skipTaskbar: true,
  focusable: false,
  // On macOS, a window that never gets the keys would otherwise swallow each click.
  acceptFirstMouse: true,
  ...(process.platform === 'darwin' && { type: 'panel' }),
}

/** Opens a window above whatever application is in front. `source` names its page in the log. */
export function openFloatingWindow({ options, ...page }: PageWindow, source: string): BrowserWindow {
  const window = openPageWindow({ ...page, options: { ...LOOK, ...options } })
  attachRendererLogForwarder(window, source)
  keepInFront(window, 'screen-saver')
  return window
}

/** Keeps a window above other applications, also one that fills the screen. On macOS, only panels can stand there. */
export function keepInFront(window: BrowserWindow, level: 'floating' | 'screen-saver'): void {
  window.setAlwaysOnTop(true, level)
  // The last option keeps macOS from taking the whole application out of its dock.
  window.setVisibleOnAllWorkspaces(true, { visibleOnFullScreen: true, skipTransformProcessType: true })
}

/** Shows a question to somebody who works in another application, and leaves them the keys there. */
export function showElsewhere(window: BrowserWindow): void {
  // After ⌘H, no window of ours is seen.
  if (process.platform === 'darwin' && app.isHidden()) app.show()
  window.showInactive()
}
