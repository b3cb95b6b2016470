import { BrowserWindow, ipcMain } from 'electron'
import type { Reports } from '../../../contract/index.ts'
import { checkedArguments } from './received.ts'
import { isOwnPage } from './senders.ts'

/**
 * Listens to a one-way report from the application's pages. A report that differs from the contract only goes to the
 * log.
 */
export function onReport<C extends keyof Reports>(
  channel: C,
  listener: (...args: Parameters<Reports[C]>) => void,
): void {
  onReportWithWindow(channel, (_window, ...args) => listener(...args))
}

/** As `onReport`, with the window of the reporting page, which is null once it is gone. */
export function onReportWithWindow<C extends keyof Reports>(
  channel: C,
  listener: (window: BrowserWindow | null, ...args: Parameters<Reports[C]>) => void,
): void {
  ipcMain.on(channel, (event, ...args) => {
    if (!isOwnPage(event)) return
    try {
      const window = BrowserWindow.fromWebContents(event.sender)
      listener(window, ...(checkedArguments(channel, args) as Parameters<Reports[C]>))
    } catch (error) {
      console.error(`[Report] ${channel}:`, error)
    }
  })
}
