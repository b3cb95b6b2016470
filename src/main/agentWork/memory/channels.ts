/*
 * Connects the messages about memory entries to the functions that store them, and records each
 * change together with its event in one transaction.
 */
import { addEvent } from '../../frame/events/index.ts'
import { handle } from '../../frame/messages/index.ts'
import { db } from '../../frame/storage/index.ts'
import { deleteMemory, getMemory, getMemoryById, getMemoryContext, listMemory, setMemory } from './entries.ts'

export function registerMemoryEntryHandlers(): void {
  handle('memory:set', input =>
    db.transaction(() => {
      const entry = setMemory(input)
      const { workspaceId, key, scope } = entry
      addEvent({ workspaceId, type: 'MemorySet', payload: { key, scope } })
      return entry
    }),
  )
  handle('memory:get', (workspaceId, key, scope, agentId) => getMemory(workspaceId, key, scope, agentId))
  handle('memory:list', (workspaceId, agentId) => listMemory(workspaceId, agentId))
  handle('memory:delete', id =>
    db.transaction(() => {
      // Read before it is deleted, because the event needs its workspace and key. An unknown id
      // answers false and adds no event.
      const entry = getMemoryById(id)
      if (!entry || !deleteMemory(id)) return false
      addEvent({ workspaceId: entry.workspaceId, type: 'MemoryDeleted', payload: { key: entry.key } })
      return true
    }),
  )
  handle('memory:getContext', (workspaceId, agentId) => getMemoryContext(workspaceId, agentId))
}
