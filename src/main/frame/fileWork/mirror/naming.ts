import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { firstPart } from '../../text/index.ts'

/** The folder of a vault that belongs to the mirror: it writes nowhere else. */
export const VAULT_SUBFOLDER = 'DuvevOV'
export const GLOBAL_MEMORY_FILE = 'GlobalMemory.md'
export const TOP_INDEX_FILE = 'DuvevOV.md'
export const STALE_MARKER_FILE = '_AGENT_DELETED.md'

const MAX_LEN = 64

/** An agent's folder in the vault. */
export interface VaultMappingEntry {
  readonly agentId: string
  /** The agent's name when it got the folder. */
  readonly agentName: string
  readonly folderName: string
}

export interface StaleVaultFolder {
  readonly folderName: string
  readonly agentName: string
  readonly deletedAt: string
}

const DEVICES = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(?=\.|$)/i

/** A name that every file system accepts. */
export function sanitizeFolderName(name: string): string {
  const plain = name
    .replace(/\p{Cc}/gu, '')
    .replace(/[/\\:*?"<>|]/g, '-')
    .replace(/[. ]+$/, '')
    .trim()
  if (/^-*$/.test(plain)) return 'Agent'
  return firstPart(plain.replace(DEVICES, '$1_'), MAX_LEN).replace(/[. ]+$/, '') || 'Agent'
}

/**
 * A folder for each agent. One keeps its folder as long as it keeps its name, and nobody else gets it while it waits to
 * be renamed, either.
 */
export function buildMapping(
  agents: readonly { readonly id: string; readonly name: string }[],
  existing: readonly VaultMappingEntry[],
  retiredFolderNames: readonly string[],
): VaultMappingEntry[] {
  const before = new Map(existing.map(entry => [entry.agentId, entry]))
  /** The folder names that are taken, and the agents that have them. Some are reserved for nobody. */
  const taken = new Map(
    [...retiredFolderNames, GLOBAL_MEMORY_FILE, TOP_INDEX_FILE].map(name => [folded(name), 'nobody']),
  )
  for (const { id } of agents) {
    const entry = before.get(id)
    if (entry) taken.set(folded(entry.folderName), id)
  }
  return agents.map(({ id: agentId, name: agentName }) => {
    const entry = before.get(agentId)
    if (entry?.agentName === agentName) return entry
    const isFree = (name: string) => (taken.get(folded(name)) ?? agentId) === agentId
    const folderName = firstFree(sanitizeFolderName(agentName), (name, n) => `${name} (${n})`, isFree)
    taken.set(folded(folderName), agentId)
    return { agentId, agentName, folderName }
  })
}

/** The name of the copy that keeps the text which lost. */
export function conflictArtifactName(folder: string, fileName: string, now: Date): string {
  const stamp = now.toISOString().slice(0, 19).replaceAll(':', '-')
  const name = firstFree(
    `${withoutEnding(fileName)}.conflict-${stamp}`,
    (first, n) => `${first}-${n}`,
    free => !existsSync(join(folder, `${free}.md`)),
  )
  return `${name}.md`
}

export const withoutEnding = (fileName: string): string => fileName.replace(/\.md$/, '')

/** Makes names comparable: most disks don't tell letter case apart. */
export const folded = (name: string): string => name.normalize('NFKC').toLowerCase()

function firstFree(
  name: string,
  numbered: (name: string, n: number) => string,
  isFree: (name: string) => boolean,
): string {
  let free = name
  for (let n = 2; !isFree(free); n++) free = numbered(name, n)
  return free
}
