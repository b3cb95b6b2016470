import { join } from 'node:path'
import { conflictWinner, decideSync, type Side } from './decision.ts'
import { hashOf, keepBeside, overwrite, readIfThere } from './files.ts'

/** One file that is mirrored. */
export interface Mirrored {
  readonly key: string
  readonly agentId: string | null
  readonly agentName: string
  readonly file: string
  /** Where the workspace has it. */
  readonly path: string
  readonly vaultFolder: string
}

export interface Conflict extends Mirrored {
  readonly winner: Side
  readonly conflictPath: string | null
}

/**
 * A text from the vault that is to come into the workspace. The main process writes it, as it does all of the agents'
 * files, so that nothing comes between reading and writing.
 */
export interface Arrival extends Mirrored {
  readonly bytes: Uint8Array
  /** The hash of the text that it replaces. */
  readonly seen: string | undefined
  readonly conflict?: Conflict
}

export interface Outcome {
  /** The hash of the text that both copies have now. */
  readonly baseline?: string
  /** The workspace's text was written into the vault. */
  readonly isSent?: true
  readonly arrival?: Arrival
  /** Where the vault's text was kept when a restored one took its place. */
  readonly keptPath?: string
  /** Both sides had changed, and this has been settled. */
  readonly conflict?: Conflict
}

/** Crashes also leave files of the right length, with nothing in them. */
const isEmpty = (bytes: Uint8Array) => bytes.every(byte => byte <= 0x20)

/**
 * Brings the two copies of a file together. `baseline` is the hash that both had at last. A file that was lost begins
 * anew as a blank form, `isBlank`, which must not take the place of what the vault still has. In a restored workspace,
 * `isRestored`, the vault's text is newer, and it is the restored one that the user wants.
 */
export function mirrorFile(
  one: Mirrored,
  baseline: string | undefined,
  isBlank: (file: string, text: string) => boolean,
  isRestored = false,
): Outcome {
  const { file, path, vaultFolder } = one
  const copy = join(vaultFolder, file)
  const [own, found] = [readIfThere(path), readIfThere(copy)]
  // Full disks, crashes and programs that synchronise leave empty notes. Their users empty a file in the workspace.
  const other = found && own && isEmpty(found) && !isEmpty(own) ? undefined : found
  const workspace = own && hashOf(own)
  const vault = own && other?.equals(own) ? workspace : other && hashOf(other)
  const isNew = baseline !== undefined && ![baseline, vault].includes(workspace)
  const isLost = own && other && isNew && isBlank(file, own.toString())
  const decision = decideSync({ workspace: isLost ? undefined : workspace, vault, baseline })
  if (decision === 'none') return { baseline: workspace }

  const send = () => overwrite(copy, own as Buffer, found && hashOf(found))
  if (isRestored && baseline === undefined && own && other) {
    const keptPath = keepBeside(vaultFolder, file, other)
    send()
    return { baseline: workspace, isSent: true, keptPath }
  }
  const arrive = (conflict?: Conflict): Outcome => ({
    arrival: { ...one, bytes: other as Buffer, seen: workspace, conflict },
  })
  if (decision === 'to-workspace') return arrive()
  if (decision === 'to-vault') {
    send()
    return { baseline: workspace, isSent: true }
  }
  const winner = isLost || !own ? 'vault' : other ? conflictWinner(file) : 'workspace'
  const loser = isLost ? undefined : winner === 'vault' ? own : other
  const conflict = {
    ...one,
    winner,
    conflictPath: loser ? keepBeside(vaultFolder, file, loser) : null,
  } as const
  if (winner === 'vault') return arrive(conflict)
  send()
  return { baseline: workspace, conflict }
}
