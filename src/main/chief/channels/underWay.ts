import { CHIEF_NAME } from '../../storage/index.ts'
import { doWork } from '../../work/index.ts'

/** A turn, or an approved action, whose outcome goes into a conversation later. */
export interface UnderWay {
  readonly signal: AbortSignal
  /** False once the conversation was deleted: writing to it would bring it back. */
  readonly isWanted: () => boolean
  readonly end: () => void
}

interface Entry {
  readonly sessionId: string
  readonly turnId: string | undefined
  readonly stop: AbortController
  isWanted: boolean
}

const entries = new Set<Entry>()

export function begin(sessionId: string, turnId?: string): UnderWay {
  const entry: Entry = { sessionId, turnId, stop: new AbortController(), isWanted: true }
  entries.add(entry)
  const ended = Promise.withResolvers<void>()
  void doWork({ name: `An answer of ${CHIEF_NAME}` }, () => ended.promise)
  return {
    signal: entry.stop.signal,
    isWanted: () => entry.isWanted,
    end() {
      entries.delete(entry)
      ended.resolve()
    },
  }
}

export const turnIn = (sessionId: string): string | null =>
  [...entries].findLast(entry => entry.sessionId === sessionId && entry.turnId)?.turnId ?? null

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
