import { randomUUID } from 'node:crypto'
import type { Client, ClientPatch } from '../../../contract/index.ts'
import { flag, table, value } from '../../frame/storage/index.ts'

const clients = table<Client>('clients', {
  id: value(),
  name: value(),
  color: value(),
  notes: value(),
  createdAt: value(),
  archived: flag(),
})

export function createClient(name: string, color?: string): Client {
  return clients.insert({ id: randomUUID(), name, color })
}

export const getClient = (id: string): Client | null => clients.get(id)

export function listClients(includeArchived = false): Client[] {
  return clients.where({ archived: includeArchived ? undefined : false }, 'ORDER BY name')
}

export function updateClient(id: string, updates: ClientPatch): void {
  clients.update(id, updates)
}
