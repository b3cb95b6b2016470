import type { WorkspaceProgress } from '../../../../../../contract/index.ts'
import { messageOf } from '../../../../../shared/index.ts'

// What the cards show belongs to the page, not to the tab: a long backup or move goes on while the user looks elsewhere,
// and its end must still be there.

type Listen = (listener: (progress: WorkspaceProgress) => void) => void

interface Pushes {
  readonly on: Listen
  readonly off: Listen
  show(progress: WorkspaceProgress): void
}

/** Asks for work that tells how far it is. */
export async function withProgress<Answer>({ on, off, show }: Pushes, request: () => Promise<Answer>) {
  on(show)
  try {
    return await answered(request)
  } finally {
    off(show)
  }
}

/** A request that fails without an answer counts as a failure answer. */
export async function answered<Answer>(request: () => Promise<Answer>) {
  try {
    return await request()
  } catch (error) {
    return { ok: false, error: messageOf(error) } as const
  }
}
