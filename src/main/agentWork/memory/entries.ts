import { randomUUID } from 'node:crypto'
import type { MemoryEntry, MemoryInput } from '../../../contract/index.ts'
import { json, table, value } from '../../frame/storage/index.ts'

const entries = table<MemoryEntry>('memory_entries', {
  id: value(),
  workspaceId: value(),
  key: value(),
  value: value(),
  valueType: value(),
  scope: value(),
  agentId: value(),
  tags: json(),
  createdAt: value(),
  updatedAt: value(),
})

const NEWEST_FIRST = 'ORDER BY updated_at DESC, rowid DESC'

/** Stores an entry, in place of an earlier one with the same key, scope and agent. */
export function setMemory({ workspaceId, key, scope, agentId = null, ...input }: MemoryInput): MemoryEntry {
  const now = new Date().toISOString()
  const content = {
    value: JSON.stringify(input.value ?? null),
    valueType: typeOf(input.value),
    tags: input.tags ?? [],
    updatedAt: now,
  }
  const known = getMemory(workspaceId, key, scope, agentId)
  const changed = known && entries.update(known.id, content)
  return (
    changed ??
    entries.insert({ id: randomUUID(), workspaceId, key, scope, agentId, ...content, createdAt: now })
  )
}

export function getMemory(
  workspaceId: string,
  key: string,
  scope = 'global',
  agentId: string | null = null,
): MemoryEntry | null {
  return entries.first('WHERE workspace_id = ? AND key = ? AND scope = ? AND agent_id IS ?', [
    workspaceId,
    key,
    scope,
    agentId,
  ])
}

export const getMemoryById = (id: string): MemoryEntry | null => entries.get(id)

/** The entries, the last updated first. For an agent, those that all agents share and its own. */
export function listMemory(workspaceId: string, agentId?: string | null): MemoryEntry[] {
  return agentId
    ? entries.all(`WHERE workspace_id = ? AND (scope = 'global' OR agent_id = ?) ${NEWEST_FIRST}`, [
        workspaceId,
        agentId,
      ])
    : entries.all(`WHERE workspace_id = ? ${NEWEST_FIRST}`, [workspaceId])
}

export const deleteMemory = (id: string): boolean => entries.remove(id)

/** The values by their keys. If two entries have the same key, the older value counts. */
export function getMemoryContext(workspaceId: string, agentId?: string | null): Record<string, unknown> {
  return Object.fromEntries(listMemory(workspaceId, agentId).map(entry => [entry.key, parsed(entry.value)]))
}

function typeOf(given: unknown): MemoryEntry['valueType'] {
  const type = typeof given
  if (type === 'number' || type === 'boolean') return type
  return type === 'object' && given !== null ? 'object' : 'string'
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}
