import { readFileSync } from 'node:fs'
import { basename, resolve } from 'node:path'
import type { WorkspaceRegistryEntry } from '../../../contract/index.ts'
import { activeRoot, normalizeWorkspaceRoot, POINTER_FILE, replaceFile } from '../../frame/storage/index.ts'
import { registerWorkspace, touchLastOpened } from './registry.ts'

/** Writes which workspace the next start opens. Answers the path as it was written. */
export function writePointer(root: string): string {
  const path = normalizeWorkspaceRoot(root)
  replaceFile(POINTER_FILE, path)
  console.log(`[Workspace] pointer → ${path}`)
  return path
}

/** Runs at every start. The active workspace has to be in the registry, and the pointer has to name its root. */
export function ensureCurrentRegistered(): WorkspaceRegistryEntry {
  repairPointer()
  const root = activeRoot()
  const folder = basename(root)
  const entry = registerWorkspace(folder === 'DuvevOV' ? 'Default' : folder, root)
  touchLastOpened(entry.id)
  return entry
}

/**
 * Corrects a pointer that names the root in another way. If that fails it is ignored, since the start has succeeded
 * with the pointer as it is.
 */
function repairPointer(): void {
  try {
    const text = readFileSync(POINTER_FILE, 'utf8').trim()
    if (!text || normalizeWorkspaceRoot(text) === resolve(text)) return
    const root = writePointer(text)
    console.warn(`[Workspace] pointer file rewritten with normalised root: ${root}`)
  } catch {}
}
