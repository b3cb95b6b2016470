import { contextBridge, ipcRenderer } from 'electron'
import { installBridge, type Ports } from './install.ts'
import type { Table } from './members.ts'
import { page } from './page.ts'

/** A page reaches the channels of its own bridge and no others, whatever its scripts do. */
const open = new Set(['renderer:ack', ...channelsOf(page)])

const ports: Ports = {
  invoke: async (channel, args) => ipcRenderer.invoke(checked(channel), ...args),
  send: (channel, args) => ipcRenderer.send(checked(channel), ...args),
  listen: (channel, listener) => void ipcRenderer.on(channel, (_event, ...values) => listener(...values)),
}

contextBridge.executeInMainWorld({ func: installBridge, args: ['tavik', process.platform, page, ports] })

function checked(channel: string): string {
  if (!open.has(channel)) throw new Error(`'${channel}' is not part of this page's bridge.`)
  return channel
}

function channelsOf(table: Table): string[] {
  return Object.values(table).flatMap(entry =>
    typeof entry.kind === 'string' ? [(entry as { channel: string }).channel] : channelsOf(entry as Table),
  )
}
