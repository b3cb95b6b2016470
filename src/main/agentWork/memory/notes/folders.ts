import { readdirSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { MemoryScope } from '../../../../contract/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { isPlainName, makeFolder, WORKSPACE_DIR } from '../../../frame/storage/index.ts'
import { getProject } from '../../../records/organisation/index.ts'

export const MEMORY_DIR = join(WORKSPACE_DIR, 'memory')
/** Results that wait for the memory manager. */
export const STAGING_DIR = join(MEMORY_DIR, 'staging')
export const VAULT_DIR = join(MEMORY_DIR, 'vault')
/** Results that the memory manager has made notes of. */
export const ARCHIVE_DIR = join(MEMORY_DIR, 'archive')
export const AGENT_SELF_DIR = join(MEMORY_DIR, 'agent-self')
export const PERSONAL_DIR = join(MEMORY_DIR, 'personal')
export const CLIENTS_DIR = join(MEMORY_DIR, 'clients')

const FOLDERS = [
  MEMORY_DIR,
  STAGING_DIR,
  VAULT_DIR,
  ARCHIVE_DIR,
  AGENT_SELF_DIR,
  PERSONAL_DIR,
  CLIENTS_DIR,
] as const

export function ensureMemoryDirs(): void {
  for (const folder of FOLDERS) makeFolder(folder)
}

/** The scope of notes on a task, which is that of its project. */
export function resolveScopeForProject(projectId?: string | null): MemoryScope {
  const project = projectId ? getProject(projectId) : null
  if (!project) return { type: 'default' }
  const { id, clientId } = project
  return clientId ? { type: 'client', clientId, projectId: id } : { type: 'personal', projectId: id }
}

export function resolveVaultDir(scope: MemoryScope): string {
  switch (scope.type) {
    case 'agent-self':
      return join(AGENT_SELF_DIR, folderName(scope.agentId))
    case 'personal':
      return join(PERSONAL_DIR, folderName(scope.projectId))
    case 'client':
      return join(CLIENTS_DIR, folderName(scope.clientId), folderName(scope.projectId))
    default:
      return VAULT_DIR
  }
}

/** The folder for a scope's notes, created if it is missing. */
export function makeVaultDir(scope: MemoryScope = { type: 'default' }): string {
  ensureMemoryDirs()
  const folder = resolveVaultDir(scope)
  // A client's folder has to exist before that of its project.
  if (scope.type === 'client') makeFolder(dirname(folder))
  makeFolder(folder)
  return folder
}

/** All folders with notes, each with the project to which it belongs. */
export function noteFolders(): { folder: string; projectId: string | null }[] {
  ensureMemoryDirs()
  const agents = foldersIn(AGENT_SELF_DIR).map(folder => ({ folder, projectId: null }))
  const projects = [PERSONAL_DIR, ...foldersIn(CLIENTS_DIR)].flatMap(foldersIn)
  return [
    { folder: VAULT_DIR, projectId: null },
    ...agents,
    ...projects.map(folder => ({ folder, projectId: basename(folder) })),
  ]
}

const foldersIn = (folder: string) =>
  readdirSync(folder, { withFileTypes: true })
    .filter(entry => entry.isDirectory())
    .map(({ name }) => join(folder, name))

function folderName(id: string): string {
  if (!isPlainName(id)) throw new ExplainedError(`No memory can be kept under the id "${id}".`)
  return id
}
