import { existsSync, readdirSync, rmdirSync, statSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import type { OkResult, WorkspaceRegistryEntry } from '../../../contract/index.ts'
import { getVaultPath } from '../../agentWork/vault/index.ts'
import { ExplainedError, forUser, isFileHeld } from '../../frame/errors/index.ts'
import { ARRIVAL } from '../../frame/fileWork/index.ts'
import {
  databaseUnder,
  holdsProgram,
  isInProgram,
  isInside,
  isPlainName,
  isVacant,
  makeFolder,
  normalizeWorkspaceRoot,
  patiently,
  realPath,
  WORKSPACE_DIR,
  WORKSPACE_TREE,
  withPatience,
} from '../../frame/storage/index.ts'
import { noteAdopted } from '../arrival/index.ts'
import { findById, findByRoot, loadRegistry, registerWorkspace, removeFromRegistry } from './registry.ts'

type Registered = OkResult<{ entry: WorkspaceRegistryEntry }>

const refused = (error: string) => ({ ok: false, error }) as const

export const looksLikeWorkspace = (root: string): boolean => existsSync(databaseUnder(root))

export const isFolder = (path: string): boolean =>
  statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false

/** Creates the folder of a new workspace. Its database is created by the first start in it. */
export function createWorkspace(parentDir: string, name: string): Registered {
  // Blanks at the ends are removed, since they are also removed when the root is read.
  const folder = name.trim()
  if (!folder || /[/\\:]/.test(folder)) return refused('Workspace name must not contain path separators')
  if (/[?*"<>|]/.test(folder) && !isPlainName(folder)) {
    return refused(
      'On Windows, a name can’t contain any of these characters: ? * " < > |. Choose another one.',
    )
  }
  if (!isPlainName(folder)) return refused('A folder can’t have this name. Choose another one.')
  const parent = resolve(parentDir)
  if (!isFolder(parent)) return refused(`Parent directory does not exist: ${parent}`)
  const root = join(parent, folder)
  if (existsSync(root) && !isEmptyFolder(root)) {
    return refused(`Directory already exists and is not empty: ${root}`)
  }
  const refusal = refusalInside(root)
  if (refusal) return refused(refusal)
  const made: string[] = []
  try {
    for (const path of [root, ...WORKSPACE_TREE.map(inside => join(root, inside))]) {
      if (makeFolder(path)) made.push(path)
    }
    const entry = registerWorkspace(folder, root)
    console.log(`[Workspace] created tree at ${root}`)
    return { ok: true, entry }
  } catch (error) {
    // Removes the new folders again, which would be in the way of the next try.
    for (const path of made.reverse()) patiently(() => rmdirSync(path))
    throw error
  }
}

export function adoptWorkspace(path: string, name?: string): Registered {
  const root = normalizeWorkspaceRoot(path)
  if (!existsSync(root)) return refused(`Directory does not exist: ${root}`)
  if (!looksLikeWorkspace(root)) {
    return refused(`Not a workspace (no workspace/duvevov.db under ${root})`)
  }
  if (!findByRoot(root)) noteAdopted(root)
  return { ok: true, entry: registerWorkspace(name?.trim() || basename(root), root) }
}

/** Deletes a workspace for good, once its user has typed its name. */
export async function destroyWorkspaceFiles(
  id: string,
  confirmName: string,
  currentActiveRoot: string,
): Promise<OkResult<{ deletedRoot: string }>> {
  const entry = findById(id)
  if (!entry) return refused('Workspace not in registry')
  const { name, root } = entry
  if ([currentActiveRoot, WORKSPACE_DIR].some(active => shareFiles(root, active))) {
    return refused('Refusing to destroy the ACTIVE workspace — switch away first')
  }
  if (confirmName !== name) {
    return refused(`Confirmation name mismatch — typed '${confirmName}', workspace is '${name}'`)
  }
  if (!isFolder(root) || isVacant(root)) return refused(outOfReach(root))
  expectNoneInside(root)
  await deleteWorkspaceFolder(root)
  removeFromRegistry(id)
  console.warn(`[Workspace] DESTROYED files at ${root} ('${name}') after explicit named confirmation`)
  return { ok: true, deletedRoot: root }
}

const outOfReach = (root: string) =>
  `The workspace’s folder can’t be reached: there is nothing at ${root}. Nothing was deleted. Connect the drive or the encrypted folder in which it lies, then try again. If it is gone for good, remove it from the registry.`

/**
 * Deletes a workspace's folder, unless the user's notes lie in it. The note that says where the workspace went is
 * deleted last, so that this can be done again after a crash. `check` runs last before that, and prevents it by failing.
 */
export async function deleteWorkspaceFolder(root: string, check?: () => Promise<void>): Promise<void> {
  const vault = getVaultPath()
  if (isFolder(vault) && isInside(vault, root)) {
    throw new ExplainedError(
      `Your notes vault lies in this folder and would be deleted, too: ${vault}. Move it elsewhere, open it there in ` +
        'your notes program, and choose it again under Settings → Memory. Then try again.',
    )
  }
  await check?.()
  // If the root is a link, the files lie elsewhere.
  const folder = realPath(root)
  const names = existsSync(folder) ? readdirSync(folder) : []
  const inside = names.filter(name => name !== ARRIVAL).map(name => join(folder, name))
  for (const path of [...inside, folder, root]) {
    await withPatience(() => rm(path, { recursive: true, force: true, maxRetries: 3 })).catch(nameHeld)
  }
}

/** Fails if another workspace or the program lies in this folder, since it would be deleted, too. */
export function expectNoneInside(root: string): void {
  if (holdsProgram(root)) {
    throw new ExplainedError(
      `DuvevOV’s own program lies in ${root} and would be deleted, too. Close DuvevOV, move the program to a folder ` +
        'outside of it and start it there. Then try again.',
    )
  }
  const inner = loadRegistry().find(other => isFolder(other.root) && isBelow(other.root, root))
  if (!inner) return
  throw new ExplainedError(
    `The workspace “${inner.name}” lies inside this one and would be deleted, too: ${inner.root}. Open it, move it ` +
      'elsewhere under Settings → Backup and delete its old folder there. Then try again.',
  )
}

/** Why no workspace may begin in this folder; undefined if one may. */
export function refusalInside(path: string): string | undefined {
  if (isInProgram(path)) {
    return 'This is inside the folder of DuvevOV’s own program, which a new version replaces. Choose a folder outside of it.'
  }
  const around = loadRegistry().find(({ root }) => isFolder(root) && isBelow(path, root))
  return (
    around && `This is inside the workspace “${around.name}” (${around.root}). Choose a folder outside of it.`
  )
}

/** Adds the name of a file that another program has open. The user couldn't find it among thousands. */
function nameHeld(error: NodeJS.ErrnoException): never {
  if (!isFileHeld(error)) throw error
  throw new ExplainedError(error.message, `${forUser(error, 'workspace: delete')} It is ${error.path}`)
}

export const isEmptyFolder = (path: string) => isFolder(path) && readdirSync(path).length === 0

/** Whether one of the two folders is the other or lies in it. */
function shareFiles(one: string, other: string): boolean {
  return isInside(one, other) || isInside(other, one)
}

const isBelow = (path: string, folder: string) => isInside(path, folder) && !isInside(folder, path)
