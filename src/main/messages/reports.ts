import { ipcMain } from 'electron'
import type { Reports } from '../../contract/index.ts'
import { received } from './received.ts'
import { isOwnPage } from './senders.ts'

/** Listens to a one-way report from the application's pages. One that isn't what the contract says goes to the log. */
export function onReport<C extends keyof Reports>(
  channel: C,
  listener: (...args: Parameters<Reports[C]>) => void,
): void {
  ipcMain.on(channel, (event, ...args) => {
    if (!isOwnPage(event)) return
    try {
      listener(...(received(channel, args) as Parameters<Reports[C]>))
    } catch (error) {
      console.error(`[Report] ${channel}:`, error)
    }
  })
}
