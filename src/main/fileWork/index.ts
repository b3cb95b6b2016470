import type { WorkspaceProgress } from '../../contract/index.ts'
import type { JobName, Order, Outcome } from './thread.ts'

export { ChangedMeanwhile, hashOf, overwrite } from './mirror/files.ts'
export type { Arrival, Conflict } from './mirror/mirrorFile.ts'
export type { MirrorState } from './mirror/mirrorVault.ts'
export { VAULT_SUBFOLDER } from './mirror/naming.ts'
export { ARRIVAL, DATABASE_FILE } from './tree.ts'

/** Where something is written that gets its real name at the end. */
export const draftOf = (path: string): string => `${path}.part`

/**
 * Work on many files or on a whole database, in a thread of its own: every window would wait for it. The archive
 * library loads with the first of it.
 */
export async function workOnFiles<Name extends JobName>(
  name: Name,
  order: Order<Name>,
  report: (progress: WorkspaceProgress) => void = () => {},
): Promise<Outcome<Name>> {
  const { runInThread } = await import('./thread.ts')
  return (await runInThread({ name, order }, report)) as Outcome<Name>
}
