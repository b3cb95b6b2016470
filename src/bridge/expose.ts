import { contextBridge, ipcRenderer } from 'electron'
import { LONGEST } from '../contract/texts.ts'
import { installBridge, type Ports } from './install.ts'
import type { Table } from './members.ts'

/** Adds a bridge to the page. The page's scripts can only use the channels of this bridge. */
export function expose(name: string, table: Table): void {
  const open = new Set(['renderer:ack', ...channelsOf(table)])
  const checked = (channel: string): string => {
    if (!open.has(channel)) throw new Error(`'${channel}' is not part of this page's bridge.`)
    return channel
  }
  const ports: Ports = {
    invoke: async (channel, args) => ipcRenderer.invoke(checked(channel), ...fitting(channel, args)),
    send: (channel, args) => ipcRenderer.send(checked(channel), ...args),
    listen: (channel, listener) =>
      void ipcRenderer.on(checked(channel), (_event, ...values) => listener(...values)),
  }
  contextBridge.executeInMainWorld({ func: installBridge, args: [name, process.platform, table, ports] })
}

/**
 * Throws if the arguments are too long for a channel. Only recordings may be longer. Anything else of that size would
 * block the window for seconds.
 */
function fitting(channel: string, args: unknown[]): unknown[] {
  const longest = channel === 'voice:stt' ? LONGEST.MediaText : LONGEST.LongText
  const sent = args.flatMap(arg =>
    typeof arg === 'object' && arg && !ArrayBuffer.isView(arg) ? Object.values(arg) : arg,
  )
  for (const text of sent) {
    if (typeof text === 'string' && text.length > longest)
      throw new Error(`This text is too long: it has ${text.length.toLocaleString('en')} characters.`)
  }
  return args
}

function channelsOf(table: Table): string[] {
  return Object.values(table).flatMap(entry =>
    typeof entry.kind === 'string' ? [(entry as { channel: string }).channel] : channelsOf(entry as Table),
  )
}
