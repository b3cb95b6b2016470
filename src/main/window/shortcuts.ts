import { app, type BrowserWindow } from 'electron'

/** A reload would throw the user back to the gates, so only a development build has it, and its developer tools. */
export function watchWindowShortcuts(window: BrowserWindow): void {
  window.webContents.on('before-input-event', (event, input) => {
    if (input.type !== 'keyDown') return
    const isReload = input.code === 'F5' || (input.code === 'KeyR' && (input.control || input.meta))
    if (isReload) event.preventDefault()
    if (app.isPackaged) return
    if (isReload) window.webContents.reload()
    if (input.code === 'F12') window.webContents.toggleDevTools()
  })
}
