import { ipcMain } from 'electron'
import type { Reports } from '../../contract/index.ts'
import { isOwnPage } from './senders.ts'

/** Listens to a one-way report from the application's pages. */
export function onReport<C extends keyof Reports>(
  channel: C,
  listener: (...args: [...Parameters<Reports[C]>, ...more: unknown[]]) => void,
): void {
  ipcMain.on(channel, (event, ...args) => {
    if (isOwnPage(event)) listener(...(args as Parameters<Reports[C]>))
  })
}
