/*
 * Holds the main window in a module variable, which createWindow fills and the window's closed
 * event empties. Others ask getMainWindow, which answers null for a destroyed window, and
 * openMainWindow reuses the existing window or builds another.
 */
import type { BrowserWindow } from 'electron'
import { attachWindowDiagnostics } from './diagnostics.ts'
import { openPageWindow } from './pageWindow.ts'
import { attachRendererLogForwarder } from './rendererLogs.ts'
import { attachWindowControlEvents } from './windowControls.ts'

let mainWindow: BrowserWindow | null = null

/** The main window while it exists. */
export const getMainWindow = (): BrowserWindow | null => (mainWindow?.isDestroyed() ? null : mainWindow)

export function setMainWindow(window: BrowserWindow | null): void {
  mainWindow = window
}

export function createWindow(): void {
  const frame =
    process.platform === 'darwin'
      ? ({ titleBarStyle: 'hidden', trafficLightPosition: { x: 16, y: 14 } } as const)
      : { frame: false }
  const window = openPageWindow({
    page: 'index.html',
    bridge: 'index.cjs',
    options: {
      ...frame,
      width: 1280,
      height: 800,
      minWidth: 960,
      minHeight: 600,
      show: false,
      autoHideMenuBar: true,
      title: 'DuvevOV',
      backgroundColor: '#080A0F',
      webPreferences: { autoplayPolicy: 'no-user-gesture-required' },
    },
  })
  attachRendererLogForwarder(window, 'main')
  attachWindowDiagnostics(window, 'MainWindow')
  setMainWindow(window)
  attachWindowControlEvents(window)
  // The window is made with show: false and appears once its page can be painted, so nobody sees
  // an empty frame first.
  window.once('ready-to-show', () => window.show())
  window.on('closed', () => {
    // A window that closes late must not wipe out the reference to a newer one.
    if (mainWindow === window) setMainWindow(null)
  })
}

/** Brings the main window to the front, and back when it was closed. */
export function openMainWindow(): void {
  const window = getMainWindow()
  if (!window) {
    createWindow()
    return
  }
  // A minimized window has to be restored before the focus can bring it into view.
  if (window.isMinimized()) window.restore()
  window.focus()
}
