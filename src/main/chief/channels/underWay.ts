import type { ChiefLive } from '../../../contract/index.ts'
import { CHIEF_NAME } from '../../storage/index.ts'
import { doWork } from '../../work/index.ts'

/** A turn, or an approved action, whose outcome goes into a conversation later. */
export interface UnderWay {
  readonly signal: AbortSignal
  readonly live: ChiefLive
  /** False once the conversation was deleted: writing to it would bring it back. */
  isWanted: boolean
}

interface Entry extends UnderWay {
  readonly sessionId: string
  readonly turnId: string | undefined
  readonly stop: AbortController
}

const entries = new Set<Entry>()

/** Work for a conversation, which ends early when the user stops its turn or deletes the conversation. */
export const workFor = <T>(
  sessionId: string,
  turnId: string | undefined,
  run: (work: UnderWay) => Promise<T>,
): Promise<T> =>
  doWork({ name: `An ${turnId ? 'answer' : 'action'} of ${CHIEF_NAME}` }, async cancelled => {
    const stop = new AbortController()
    const signal = AbortSignal.any([cancelled, stop.signal])
    const entry = { sessionId, turnId, stop, signal, live: { text: '', actions: [] }, isWanted: true }
    entries.add(entry)
    try {
      return await run(entry)
    } finally {
      entries.delete(entry)
    }
  })

export function turnIn(sessionId: string): ({ turnId: string } & ChiefLive) | null {
  const { turnId, live } = [...entries].findLast(entry => entry.sessionId === sessionId && entry.turnId) ?? {}
  return turnId && live ? { turnId, ...live } : null
}

/** Whether there was such a turn. */
export function stopTurn(turnId: string): boolean {
  const found = [...entries].filter(entry => entry.turnId === turnId)
  for (const { stop } of found) stop.abort()
  return found.length > 0
}

export function forgetSession(sessionId: string): void {
  for (const entry of entries) {
    if (entry.sessionId !== sessionId) continue
    entry.isWanted = false
    entry.stop.abort()
  }
}
