import { randomUUID } from 'node:crypto'
import { copyFileSync, existsSync, readFileSync } from 'node:fs'
import type { WorkspaceRegistryEntry } from '../../../contract/index.ts'
import { normalizeWorkspaceRoot, REGISTRY_FILE, replaceFile } from '../../frame/storage/index.ts'

/** The known workspaces. Damaged entries are left out. */
export function loadRegistry(): WorkspaceRegistryEntry[] {
  try {
    return readEntries().filter(isEntry)
  } catch (error) {
    const reason = (error as Error).message
    console.error(`[Workspace] registry unreadable (${reason}) — treating as empty, file left untouched`)
    return []
  }
}

export function saveRegistry(workspaces: readonly WorkspaceRegistryEntry[]): void {
  keepUnreadable()
  replaceFile(REGISTRY_FILE, JSON.stringify({ version: 1, workspaces }, null, 2))
}

export function findByRoot(root: string): WorkspaceRegistryEntry | undefined {
  const wanted = normalizeWorkspaceRoot(root)
  return loadRegistry().find(entry => entry.root === wanted)
}

export function findById(id: string): WorkspaceRegistryEntry | undefined {
  return loadRegistry().find(entry => entry.id === id)
}

/** Adds a workspace to the registry. If its root is there already, the entry and its name stay as they are. */
export function registerWorkspace(name: string, root: string): WorkspaceRegistryEntry {
  const known = findByRoot(root)
  if (known) return known
  const entry: WorkspaceRegistryEntry = {
    id: randomUUID(),
    name,
    root: normalizeWorkspaceRoot(root),
    created_at: new Date().toISOString(),
    last_opened_at: null,
  }
  saveRegistry([...loadRegistry(), entry])
  console.log(`[Workspace] registered '${name}' at ${entry.root}`)
  return entry
}

export function touchLastOpened(id: string): void {
  const entries = loadRegistry()
  if (!entries.some(entry => entry.id === id)) return
  const last_opened_at = new Date().toISOString()
  saveRegistry(entries.map(entry => (entry.id === id ? { ...entry, last_opened_at } : entry)))
}

/** Removes a workspace from the registry, and leaves its files alone. */
export function removeFromRegistry(id: string): boolean {
  const entries = loadRegistry()
  const others = entries.filter(entry => entry.id !== id)
  if (others.length === entries.length) return false
  saveRegistry(others)
  return true
}

function readEntries(): unknown[] {
  if (!existsSync(REGISTRY_FILE)) return []
  const { workspaces } = JSON.parse(readFileSync(REGISTRY_FILE, 'utf8'))
  if (!Array.isArray(workspaces)) throw new Error('no list of workspaces')
  return workspaces
}

function isEntry(value: unknown): value is WorkspaceRegistryEntry {
  const { id, name, root } = (value ?? {}) as Partial<WorkspaceRegistryEntry>
  return [id, name, root].every(field => typeof field === 'string')
}

/** Keeps a copy of a registry that can't be read, since somebody may still repair it by hand. */
function keepUnreadable(): void {
  if (isReadable()) return
  const kept = `${REGISTRY_FILE}.unreadable-${Date.now()}`
  copyFileSync(REGISTRY_FILE, kept)
  console.warn(`[Workspace] unreadable registry kept as ${kept}`)
}

function isReadable(): boolean {
  try {
    return readEntries().every(isEntry)
  } catch {
    return false
  }
}
