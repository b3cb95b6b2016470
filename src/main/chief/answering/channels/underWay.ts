import type { ChiefLive } from '../../../../contract/index.ts'
import { onSwitched } from '../../../frame/settings/index.ts'
import { CHIEF_NAME } from '../../../frame/storage/index.ts'
import { doWork } from '../../../frame/work/index.ts'
import { isChiefPaused } from '../pause.ts'

/** A turn, or an approved action, whose outcome goes into a conversation later. */
interface UnderWay {
  readonly signal: AbortSignal
  readonly live: ChiefLive
  /** False if the conversation was deleted. Writing to it would bring it back. */
  isWanted: boolean
}

/** What the user can stop: a turn, or an action by the token of its question. */
type Handle =
  { readonly turnId: string; readonly token?: never } | { readonly token: string; readonly turnId?: never }

interface Entry extends UnderWay {
  readonly sessionId: string
  readonly handle: Handle
  readonly stop: AbortController
}

const entries = new Set<Entry>()

/** Work for a conversation, which ends early when the user stops it or deletes the conversation. */
export const workFor = <T>(
  sessionId: string,
  handle: Handle,
  run: (work: UnderWay) => Promise<T>,
): Promise<T> =>
  doWork({ name: `An ${handle.turnId ? 'answer' : 'action'} of ${CHIEF_NAME}` }, async cancelled => {
    const stop = new AbortController()
    const signal = AbortSignal.any([cancelled, stop.signal])
    const entry = { sessionId, handle, stop, signal, live: { text: '', actions: [] }, isWanted: true }
    entries.add(entry)
    try {
      return await run(entry)
    } finally {
      entries.delete(entry)
    }
  })

export function turnUnderWayIn(sessionId: string): ({ turnId: string } & ChiefLive) | null {
  const turn = [...entries].findLast(entry => entry.sessionId === sessionId && entry.handle.turnId)
  return turn?.handle.turnId ? { turnId: turn.handle.turnId, ...turn.live } : null
}

/** Stops a turn, or an approved action by the token of its question. Answers whether there was one. */
export function stopTurn(id: string): boolean {
  const found = [...entries].filter(({ handle }) => handle.turnId === id || handle.token === id)
  for (const { stop } of found) stop.abort()
  return found.length > 0
}

/** Stops everything. Answers the conversations in which something was under way. */
export function stopAllConversations(): string[] {
  for (const { stop } of entries) stop.abort()
  return [...new Set([...entries].map(({ sessionId }) => sessionId))]
}

onSwitched(() => {
  if (isChiefPaused()) stopAllConversations()
})

export function stopDeletedConversation(sessionId: string): void {
  for (const entry of entries) {
    if (entry.sessionId !== sessionId) continue
    entry.isWanted = false
    entry.stop.abort()
  }
}
