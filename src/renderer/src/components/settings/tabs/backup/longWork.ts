import type { WorkspaceProgress } from '../../../../../../contract/index.ts'
import { messageOf } from '../../../../../shared/index.ts'

// What the cards show is kept for as long as the page is open. A long backup or move goes on while the user looks at
// another tab, and they have to see its result afterwards.

type Listen = (listener: (progress: WorkspaceProgress) => void) => void

interface Pushes {
  readonly on: Listen
  readonly off: Listen
  show(progress: WorkspaceProgress): void
}

/** Requests long work, and shows its progress. */
export async function withProgress<Answer>({ on, off, show }: Pushes, request: () => Promise<Answer>) {
  on(show)
  try {
    return await answerOrFailure(request)
  } finally {
    off(show)
  }
}

/** The answer of a request. If the request itself fails, that becomes an answer, too. */
export async function answerOrFailure<Answer>(request: () => Promise<Answer>) {
  try {
    return await request()
  } catch (error) {
    return { ok: false, error: messageOf(error) } as const
  }
}
