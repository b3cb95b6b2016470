import { app, type BrowserWindow } from 'electron'

/** Brings a window in front of whatever the user is in. `focus` alone leaves another application there. */
export function bringToFront(window: BrowserWindow): void {
  if (window.isMinimized()) window.restore()
  if (process.platform === 'darwin') {
    comeForward()
    // The system may have refused that. This lifts the window all the same.
    window.showInactive()
  } else if (process.platform === 'win32') {
    window.setAlwaysOnTop(true)
    window.setAlwaysOnTop(false)
  }
  window.focus()
}

/** Brings the whole application to the front on macOS, also after it was hidden. */
export function comeForward(): void {
  if (app.isHidden()) app.show()
  app.focus({ steal: true })
}
