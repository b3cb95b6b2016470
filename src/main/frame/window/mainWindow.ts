import type { BrowserWindow } from 'electron'
import { bringToFront, comeForward } from './bringToFront.ts'
import { attachWindowDiagnostics } from './diagnostics.ts'
import { endWithMessage } from './endWithMessage.ts'
import { OWN_TITLE_BAR, openPageWindow } from './pageWindow.ts'
import { attachRendererLogForwarder } from './rendererLogs.ts'
import { keepTextSize } from './textSize.ts'
import { attachWindowControlEvents } from './windowControls.ts'

/** The error code of a load whose window was closed meanwhile. */
const ABORTED = -3

let mainWindow: BrowserWindow | null = null

/** The main window while it exists. */
export const getMainWindow = (): BrowserWindow | null => (mainWindow?.isDestroyed() ? null : mainWindow)

export function setMainWindow(window: BrowserWindow | null): void {
  mainWindow = window
}

export function createWindow(): void {
  const window = openPageWindow({
    page: 'index.html',
    bridge: 'index.cjs',
    options: {
      ...OWN_TITLE_BAR,
      width: 1280,
      height: 800,
      minWidth: 960,
      minHeight: 600,
      show: false,
      autoHideMenuBar: true,
      title: 'DuvevOV',
      backgroundColor: '#080A0F',
      // Even while minimised, this window plays the chief's replies and carries out what the chief does.
      webPreferences: { autoplayPolicy: 'no-user-gesture-required', backgroundThrottling: false },
    },
  })
  attachRendererLogForwarder(window, 'main')
  attachWindowDiagnostics(window, 'MainWindow')
  setMainWindow(window)
  attachWindowControlEvents(window)
  keepTextSize(window)
  window.webContents.on('did-fail-load', (_event, code, description, _address, isMainFrame) => {
    if (isMainFrame && code !== ABORTED) {
      endWithMessage(
        'DuvevOV could not show its window',
        `Its page is damaged (${description}). Run npm run build in DuvevOV’s folder, then start it again.`,
      )
    }
  })
  reviveOnce(window)
  window.once('ready-to-show', () => window.show())
  window.on('closed', () => {
    if (mainWindow === window) setMainWindow(null)
  })
}

/** Loads a crashed page again, but only once. A page that keeps crashing would keep the computer busy. */
export function reviveOnce(window: BrowserWindow): void {
  window.webContents.once('render-process-gone', () => {
    if (!window.isDestroyed()) window.webContents.reload()
  })
}

/** Brings the main window to the front, or opens it again if it was closed. */
export function openMainWindow(): void {
  const window = getMainWindow()
  if (!window) {
    createWindow()
    if (process.platform === 'darwin') comeForward()
    return
  }
  if (window.webContents.isCrashed()) window.webContents.reload()
  bringToFront(window)
}
