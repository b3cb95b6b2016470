/** The hashes of one file's copies, and the one that both had when they were last equal. */
interface Hashes {
  readonly workspace?: string
  readonly vault?: string
  readonly baseline?: string
}

export type Side = 'vault' | 'workspace'

/** What to do with a file. A deletion never gets to the other side. */
export function decideSync({
  workspace,
  vault,
  baseline,
}: Hashes): 'none' | 'to-vault' | 'to-workspace' | 'conflict' {
  if (workspace === vault) return 'none'
  if (workspace === undefined || vault === undefined) {
    const isEdited = baseline !== undefined && baseline !== (workspace ?? vault)
    if (isEdited) return 'conflict'
    return workspace === undefined ? 'to-workspace' : 'to-vault'
  }
  if (baseline === workspace) return 'to-workspace'
  return baseline === vault ? 'to-vault' : 'conflict'
}

/**
 * Whose text stays if both sides have changed. `Soul.md` says who an agent is and is written by users, the other files
 * by agents.
 */
export const conflictWinner = (fileName: string): Side => (fileName === 'Soul.md' ? 'vault' : 'workspace')
