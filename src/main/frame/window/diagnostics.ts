/*
 * Logs a window's crashes, hangs and closing under its label. When it has closed, the reason left
 * by markPendingClose is taken out, or 'unexplained' if there was none.
 */
import type { BrowserWindow } from 'electron'
import { logToDisk, printAndLog } from '../storage/index.ts'
import { consumePendingCloseReason } from './closeReasons.ts'

/** Records how a window fares and why it ended. */
export function attachWindowDiagnostics(window: BrowserWindow, label: string): void {
  const note = (text: string) => logToDisk(`[${label}] ${text}`)
  const alarm = (text: string) => printAndLog('error', `[${label}] ${text}`)
  window.webContents.on('render-process-gone', (_event, { reason, exitCode }) =>
    alarm(`render-process-gone: reason=${reason} exitCode=${exitCode}`),
  )
  window.on('unresponsive', () => alarm('unresponsive'))
  window.on('responsive', () => note('responsive (recovered)'))
  // The stack shows what code closed the window, if any did. Its bare 'Error' heading is dropped.
  window.on('close', () => note(`close event. stack:\n${new Error().stack?.replace('Error\n', '')}`))
  window.on('closed', () => note(`closed (reason=${consumePendingCloseReason(window)})`))
}
