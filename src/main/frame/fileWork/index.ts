import type { WorkspaceProgress } from '../../../contract/index.ts'
import type { JobName, Order, Outcome } from './thread.ts'

export { ChangedMeanwhile, hashOf, overwrite } from './mirror/files.ts'
export type { Arrival, Conflict } from './mirror/mirrorFile.ts'
export type { MirrorState } from './mirror/mirrorVault.ts'
export { VAULT_SUBFOLDER } from './mirror/naming.ts'
export { ARRIVAL, COPIED, DATABASE_FILE, LEFT } from './tree.ts'

/** The name under which a file or folder is written until it is complete. */
export const draftOf = (path: string): string => `${path}.part`

/**
 * Does work on many files or on a whole database in a thread of its own. Otherwise every window would have to wait for
 * it.
 */
export async function workOnFiles<Name extends JobName>(
  name: Name,
  order: Order<Name>,
  report: (progress: WorkspaceProgress) => void = () => {},
): Promise<Outcome<Name>> {
  const { runInThread } = await import('./thread.ts')
  return (await runInThread({ name, order }, report)) as Outcome<Name>
}
