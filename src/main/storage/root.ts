import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'

/** Names the folder to use at the next start; absent until the user chooses one. */
export const POINTER_FILE = join(homedir(), '.duvevov-workspace')
export const DEFAULT_ROOT = join(homedir(), 'DuvevOV')

const DATABASE = 'duvevov.db'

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

/** An absolute root, also when the path names the `workspace` folder inside one. */
export function normalizeWorkspaceRoot(path: string): string {
  let root = resolve(path.trim())
  while (basename(root) === 'workspace' && existsSync(join(root, DATABASE))) {
    const parent = dirname(root)
    console.warn(
      `[Workspace] POINTER PATH DOUBLED — '${root}' is the inner workspace/ directory, not the root. ` +
        `Normalised to '${parent}'. A doubled pointer would have created workspace/workspace/ and booted an empty app.`,
    )
    root = parent
  }
  return root
}

/** The database of the workspace under any root, whether it exists or not. */
export function databaseUnder(root: string): string {
  return join(normalizeWorkspaceRoot(root), 'workspace', DATABASE)
}

export function readPointer(): string | null {
  try {
    const path = readFileSync(POINTER_FILE, 'utf8').trim()
    return path ? normalizeWorkspaceRoot(path) : null
  } catch {
    return null
  }
}

/** The root that the next start tries first; it can differ from `WORKSPACE_DIR`. */
export function activeRoot(): string {
  return readPointer() ?? DEFAULT_ROOT
}

export function resolveWorkspaceDir(): string {
  const chosen = readPointer()
  return chosen && existsSync(chosen) ? chosen : DEFAULT_ROOT
}
