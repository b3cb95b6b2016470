/*
 * Opens one window on the neighbouring page and answers its `ask` with the JSON from
 * `BARE_ANSWER`, or null if that is unset.
 */
import { join } from 'node:path'
import { app, BrowserWindow, ipcMain } from 'electron'

const here = import.meta.dirname

const answer = JSON.parse(process.env.BARE_ANSWER ?? 'null')

ipcMain.handle('ask', () => answer)

app.whenReady().then(() => {
  const preload = join(here, 'preload.cjs')
  const window = new BrowserWindow({ width: 1280, height: 800, webPreferences: { preload } })
  window.loadFile(join(here, 'index.html'))
})
app.on('window-all-closed', () => app.quit())
