/*
 * Keeps the agents' folders in a vault in step with the present list of agents. `placeAgents`
 * starts from the folders of an earlier run and returns the new state, from which a later run can
 * start. Folders of agents that are gone are found and marked first, because their names must be
 * known as taken before the others get theirs. Only then are folders renamed on disk, and a new
 * name is accepted only if that worked.
 */
import { existsSync, renameSync } from 'node:fs'
import { join, resolve, sep } from 'node:path'
import { ExplainedError } from '../../errors/index.ts'
import { patiently } from '../../storage/patiently.ts'
import { type Attempt, overwrite } from './files.ts'
import {
  buildMapping,
  folded,
  STALE_MARKER_FILE,
  type StaleVaultFolder,
  type VaultMappingEntry,
} from './naming.ts'
import { hubFileName, staleMarkerContent } from './notes.ts'

export interface Folders {
  readonly mapping: readonly VaultMappingEntry[]
  readonly stale: readonly StaleVaultFolder[]
}

type Agents = readonly { readonly id: string; readonly name: string }[]

/** Gives every agent its folder in the vault, and leaves those of deleted agents to the user. */
export function placeAgents(root: string, agents: Agents, before: Folders, attempt: Attempt): Folders {
  const stale = staleFolders(root, agents, before)
  for (const entry of stale) {
    const marker = join(vaultAgentDir(root, entry.folderName), STALE_MARKER_FILE)
    if (existsSync(marker)) continue
    // `undefined` means that no marker may exist yet: one that appears in the meantime is not
    // overwritten.
    attempt(`failed to write stale marker for ${entry.folderName}`, () =>
      overwrite(marker, Buffer.from(staleMarkerContent(entry)), undefined),
    )
  }
  // A new agent `Sam` must not move into the folder of a deleted one, so he gets `Sam (2)`.
  const retired = stale.map(({ folderName }) => folderName)
  const former = new Map(before.mapping.map(entry => [entry.agentId, entry]))
  const mapping = buildMapping(agents, before.mapping, retired).map(entry => {
    const old = former.get(entry.agentId)
    if (!old || old.folderName === entry.folderName) return entry
    return isRenamed(root, old.folderName, entry.folderName, attempt) ? entry : old
  })
  return { mapping, stale }
}

function isRenamed(root: string, from: string, to: string, attempt: Attempt): boolean {
  const [old, next] = [vaultAgentDir(root, from), vaultAgentDir(root, to)]
  if (existsSync(next) || !existsSync(old)) return false
  attempt(`failed to rename ${from} -> ${to}`, () => {
    patiently(() => renameSync(old, next))
    const [hub, nextHub] = [from, to].map(name => join(next, hubFileName(name))) as [string, string]
    if (existsSync(hub) && !existsSync(nextHub)) patiently(() => renameSync(hub, nextHub))
  })
  // The disk decides here. If only the hub's renaming fails, the folder has moved all the same,
  // and the new entry has to hold.
  return !existsSync(old)
}

/** An agent's folder in the vault. Fails if its name leads out of there, which only a damaged mapping can have. */
export function vaultAgentDir(root: string, folderName: string): string {
  // `root` must be absolute and normalised, since it is compared as text. The separator keeps
  // `/v/notes2` from passing as inside `/v/notes`, and also rules out an empty name, which
  // resolves to `root` itself.
  const path = resolve(root, folderName)
  if (path.startsWith(root + sep)) return path
  throw new ExplainedError(`Refusing to write outside the vault subfolder: ${folderName}`)
}

/** The folders of deleted agents, as far as the user hasn't deleted them as well. */
function staleFolders(root: string, agents: Agents, { mapping, stale }: Folders): StaleVaultFolder[] {
  const known = new Set(stale.map(({ folderName }) => folded(folderName)))
  const living = new Set(agents.map(({ id }) => id))
  const deletedAt = new Date().toISOString()
  const gone = mapping
    .filter(({ agentId, folderName }) => !living.has(agentId) && !known.has(folded(folderName)))
    .map(({ folderName, agentName }) => ({ folderName, agentName, deletedAt }))
  // Entries already known come first and keep their first `deletedAt`. Once the user has deleted a
  // folder its entry drops out, and the name is no longer held back.
  return [...stale, ...gone].filter(({ folderName }) => existsSync(vaultAgentDir(root, folderName)))
}
