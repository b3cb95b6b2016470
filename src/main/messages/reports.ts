import { ipcMain } from 'electron'
import type { Reports } from '../../contract/index.ts'
import { isOwnPage } from './senders.ts'

/** Listens to a one-way report from the application's pages. */
export function onReport<C extends keyof Reports>(channel: C, listener: Reports[C]): void {
  ipcMain.on(channel, (event, ...args) => {
    if (isOwnPage(event)) (listener as (...values: unknown[]) => void)(...args)
  })
}
