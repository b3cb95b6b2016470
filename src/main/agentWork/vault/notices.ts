/*
 * Turns what happens in the vault into findings that the user can read, and lists those still
 * open. A pass hands over its conflicts one by one and the notes kept after a restore all
 * together, while turning off the user file leads to a search for copies that remain. Everything
 * is stored through one helper, under the default workspace and as open, which is what the list
 * filters by.
 */
import { basename, join, relative } from 'node:path'
import type { Finding } from '../../../contract/index.ts'
import { type Conflict, VAULT_SUBFOLDER } from '../../frame/fileWork/index.ts'
import { DEFAULT_WS_ID } from '../../frame/storage/index.ts'
import { USER_FILE } from '../../records/agents/index.ts'
import { insertFinding, listFindings } from '../../records/governance/index.ts'
import { getVaultPath, isThere, readMirrorState } from './state.ts'

/**
 * Both a conflict and a restore are stored under this kind. Only the retained copies have their
 * own, since they are looked up by it.
 */
const CONFLICT = 'vault_conflict'
const RETAINED = 'vault_user_md_retained'

/** The open notices about the vault, the newest first. */
export const listNotices = (): Finding[] =>
  listFindings(DEFAULT_WS_ID, { status: 'open' }).filter(({ kind }) => [CONFLICT, RETAINED].includes(kind))

/**
 * Without an agent the file stands alone in the title, as with the global memory; with one it
 * reads like “Ada/Soul.md was edited in both places”. An empty conflictPath means that the other
 * side had no text left to save.
 */
export function reportConflict({ agentId, agentName, file, winner, conflictPath }: Conflict): void {
  const about = agentId ? `${agentName} — \`${file}\`` : `\`${file}\``
  report({
    kind: CONFLICT,
    title: `${agentId ? `${agentName}/` : ''}${file} was edited in both places`,
    contentStructured: { agentId, agentName, file, winner, conflictPath },
    contentMd: [
      `**${about}** changed in your vault and in DuvevOV since the last sync.`,
      '',
      winner === 'vault'
        ? 'Your Obsidian version was kept, because this file is yours to author.'
        : `The DuvevOV version was kept, because \`${file}\` is written by the agent.`,
      '',
      conflictPath
        ? `The other version was saved as \`${basename(conflictPath)}\` in the same folder. Nothing was deleted.`
        : 'The other side had already been deleted, so there was nothing to preserve from it — it has been recreated from the version that was kept.',
    ].join('\n'),
  })
}

/** Reports that newer notes have been kept after a restore, all in one finding. */
export function reportRestored(vault: string, keptPaths: readonly string[]): void {
  const paths = keptPaths.map(path => relative(vault, path))
  const notes = paths.length === 1 ? 'A newer note' : `${paths.length} newer notes`
  report({
    kind: CONFLICT,
    title: `${notes} in your vault gave way to the restored backup. Kept there with “.conflict-” in the name`,
    contentStructured: { paths },
    contentMd: [
      'What was restored holds, in your vault, too. What was newer there is kept beside it:',
      '',
      ...paths.map(path => `- \`${path}\``),
    ].join('\n'),
  })
}

/**
 * Reports files in the vault that the user no longer wants there. They still exist, since nothing in the vault is ever
 * deleted.
 */
export async function reportRetainedUserFiles(): Promise<void> {
  const vault = getVaultPath()
  if (!vault || !(await isThere(vault))) return
  const { mapping, stale } = readMirrorState()
  // Stale folders are searched too, since copies can also lie in folders that are no longer in the
  // mapping.
  const copies = [...mapping, ...stale].map(({ folderName }) => join(VAULT_SUBFOLDER, folderName, USER_FILE))
  const found = await Promise.all(copies.map(copy => isThere(join(vault, copy))))
  // The answers come in the order of the copies, so the same index belongs to the same file.
  const paths = copies.filter((_copy, index) => found[index])
  // One open notice is enough: switching off, on and off again adds no second one.
  if (paths.length === 0 || listNotices().some(({ kind }) => kind === RETAINED)) return
  const left = paths.length === 1 ? 'copy was' : `${paths.length} copies were`
  report({
    kind: RETAINED,
    title: `${USER_FILE} is no longer synced, but stays in your vault`,
    contentStructured: { paths },
    contentMd: [
      `You turned off Obsidian sync for \`${USER_FILE}\`. DuvevOV will not write to it again.`,
      '',
      `Sync never deletes files it placed in your vault, so the existing ${left} left in place:`,
      '',
      ...paths.map(path => `- \`${path}\``),
      '',
      'Delete it yourself in Obsidian if you do not want it there.',
    ].join('\n'),
  })
}

const report = (notice: Pick<Finding, 'kind' | 'title' | 'contentStructured' | 'contentMd'>) =>
  insertFinding({
    ...notice,
    workspaceId: DEFAULT_WS_ID,
    producer: 'system',
    immutable: false,
    status: 'open',
  })
