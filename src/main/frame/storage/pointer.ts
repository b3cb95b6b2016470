import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'

/** Names the folder to use at the next start; absent until the user chooses one. */
export const POINTER_FILE = join(homedir(), '.duvevov-workspace')
export const DEFAULT_ROOT = join(homedir(), 'DuvevOV')

/** The file that lists the workspaces of this computer's user. */
export const REGISTRY_FILE = join(homedir(), '.duvevov-workspaces.json')

export const DATABASE = 'duvevov.db'

/** The root of a workspace as an absolute path. The given path may also be that of the `workspace` folder inside it. */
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

/** The root that this start uses. */
export function resolveWorkspaceDir(): string {
  return missingRoot() ? DEFAULT_ROOT : activeRoot()
}

/** The folder that the user has chosen, when it isn't there: its drive may not be connected. */
export function missingRoot(): string | null {
  const chosen = readPointer()
  return chosen && !existsSync(chosen) ? chosen : null
}

/**
 * What a folder can have although its drive isn't connected: macOS adds a file of its own, and DuvevOV makes these folders
 * anew if the drive goes while it is at work, but never `workspace`.
 */
const LEFT_OVER = /^(\.DS_Store|config|memory)$/

/** Whether a workspace's folder is there without the workspace. */
export const isVacant = (root: string): boolean =>
  existsSync(root) && readdirSync(root).every(name => LEFT_OVER.test(name))

/** Whether a workspace that was in this folder is missing there. In a new home, nothing is. */
export function isWorkspaceGone(root: string): boolean {
  if (existsSync(root) && !isVacant(root)) return false
  try {
    return readPointer() !== null || readFileSync(REGISTRY_FILE, 'utf8').includes(JSON.stringify(root))
  } catch {
    return false
  }
}
