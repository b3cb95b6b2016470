import { readFileSync } from 'node:fs'
import { basename, resolve } from 'node:path'
import type { WorkspaceRegistryEntry } from '../../contract/index.ts'
import { activeRoot, normalizeWorkspaceRoot, POINTER_FILE, replaceFile } from '../storage/index.ts'
import { registerWorkspace, touchLastOpened } from './registry.ts'

/** Chooses the root of the next start. Answers the written path. */
export function writePointer(root: string): string {
  const path = normalizeWorkspaceRoot(root)
  replaceFile(POINTER_FILE, path)
  console.log(`[Workspace] pointer → ${path}`)
  return path
}

/** At every start: the active workspace stands in the registry, and the pointer names its root. */
export function ensureCurrentRegistered(): WorkspaceRegistryEntry {
  repairPointer()
  const root = activeRoot()
  const folder = basename(root)
  const entry = registerWorkspace(folder === 'DuvevOV' ? 'Default' : folder, root)
  touchLastOpened(entry.id)
  return entry
}

/** The start went well with the pointer as it is, so a failure here costs nothing. */
function repairPointer(): void {
  try {
    const text = readFileSync(POINTER_FILE, 'utf8').trim()
    if (!text || normalizeWorkspaceRoot(text) === resolve(text)) return
    const root = writePointer(text)
    console.warn(`[Workspace] pointer file rewritten with normalised root: ${root}`)
  } catch {}
}
