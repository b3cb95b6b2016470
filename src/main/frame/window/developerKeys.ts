import { app, type BrowserWindow } from 'electron'

/**
 * Handles a window's keys for reloading and for developer tools. Only a development build has them, since a reload
 * would bring the user back to the sign-in.
 */
export function watchDeveloperKeys(window: BrowserWindow): void {
  window.webContents.on('before-input-event', (event, input) => {
    if (input.type !== 'keyDown') return
    const isReload = input.code === 'F5' || (input.code === 'KeyR' && (input.control || input.meta))
    if (isReload) event.preventDefault()
    if (app.isPackaged) return
    if (isReload) window.webContents.reload()
    if (input.code === 'F12') window.webContents.toggleDevTools()
  })
}
