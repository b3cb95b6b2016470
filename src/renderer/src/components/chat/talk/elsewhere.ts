import { sleep } from '../../../lib/sleep.ts'
import { beginReply, conversations, endReply, lives } from './conversations.ts'
import { entryOf } from './entry.ts'
import { openConversation } from './history.ts'
import { answeredTurns, sendNext } from './turn.ts'

/** How often a turn is looked after whose answer goes to another window. */
const LOOK_MS = 1500

/** Opens a conversation, in which a turn may be under way since before this page was loaded. */
export async function openAndFollow(id: string): Promise<void> {
  await openConversation(id)
  const turnId = await window.tavik.chief.getTurn(id)
  if (turnId) follow(id, turnId)
}

/** Shows a turn of an open conversation, whoever began it. Answers whether there is anything to show. */
export function follow(id: string, turnId: string): boolean {
  if (lives.get(turnId)) return true
  if (answeredTurns.has(turnId) || !conversations.get(id)) return false
  beginReply(id, turnId)
  void lookAfter(id, turnId)
  return true
}

async function lookAfter(id: string, turnId: string): Promise<void> {
  const { getTurn, getHistory } = window.tavik.chief
  do await sleep(LOOK_MS)
  while ((await getTurn(id).catch(() => turnId)) === turnId)

  const last = (await getHistory(id).catch(() => [])).at(-1)
  const entry = last?.role === 'assistant' ? entryOf(last) : null
  answeredTurns.add(turnId)
  endReply(id, turnId, entry?.by === null ? { text: entry.text } : entry)
  await sendNext(id)
}
