import { mkdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { DATABASE, normalizeWorkspaceRoot, resolveWorkspaceDir } from './pointer.ts'

/** The folders of every workspace, relative to its root. */
export const WORKSPACE_TREE: readonly string[] = [
  'workspace',
  'config',
  'config/keys',
  'config/platform-creds',
  'workspace/artifacts',
  'workspace/logs',
  'workspace/agents',
  'workspace/agents/avatars',
  'memory',
  'memory/staging',
  'memory/vault',
  'memory/archive',
  'workspace/system',
  'workspace/system/memory-manager',
]

/** The root of this process. A switch of workspace takes effect at the next start. */
export const WORKSPACE_DIR = resolveWorkspaceDir()
export const WORKSPACE_PATH = join(WORKSPACE_DIR, 'workspace')
export const DB_PATH = join(WORKSPACE_PATH, DATABASE)
export const REQUIRED_DIRS: readonly string[] = WORKSPACE_TREE.map(folder => join(WORKSPACE_DIR, folder))

/** The chief agent's name, whatever its records hold. */
export const CHIEF_NAME = 'Kaelo'

/**
 * Makes a folder that only the user can open. Answers false if it is there already. Never makes the folders around it:
 * they would take the place of a drive that is gone, and in some folders of the system that would never end.
 */
export function makeFolder(path: string): boolean {
  if (statSync(path, { throwIfNoEntry: false })?.isDirectory()) return false
  mkdirSync(path, { mode: 0o700 })
  return true
}

/** The database of the workspace under any root, whether it exists or not. */
export function databaseUnder(root: string): string {
  return join(normalizeWorkspaceRoot(root), 'workspace', DATABASE)
}
