import { entryOf, isWaiting } from '../../../../shared/conversation/entry.ts'
import { messageOf } from '../../../../shared/index.ts'
import { learnEnds } from '../screenTask/runs.ts'
import { type Conversation, conversations, drafts, newConversation } from './conversations.ts'

/** How many messages are read at a time. */
const PAGE = 40
const KEPT = 3 * PAGE

/** Reads the latest messages, unless the conversation is open already. */
export async function openConversation(id: string): Promise<void> {
  if (conversations.get(id)) return
  conversations.set(id, newConversation)
  await read(id, () => window.tavik.chief.getHistory(id))
}

/** Reads what precedes the first message that is there, or tries again to read the latest. */
export async function readEarlier(id: string): Promise<void> {
  const conversation = conversations.get(id)
  if (!conversation || conversation.isReading) return
  const first = conversation.entries[0]
  const { getHistory, getHistoryBefore } = window.tavik.chief
  await read(id, () => (first ? getHistoryBefore(id, first.at, PAGE) : getHistory(id)))
}

async function read(id: string, ask: () => ReturnType<typeof window.tavik.chief.getHistory>): Promise<void> {
  conversations.change(id, last => ({ ...last, isReading: true, error: null }))
  try {
    const messages = await ask()
    learnEnds(messages)
    const read = new Set(messages.map(message => message.id))
    conversations.change(id, last => ({
      ...last,
      isReading: false,
      hasEarlier: messages.length === PAGE,
      // What was told meanwhile can be among the messages already.
      entries: [...messages.map(entryOf), ...last.entries.filter(entry => !read.has(entry.id))],
    }))
  } catch (error) {
    conversations.change(id, last => ({ ...last, isReading: false, error: messageOf(error) }))
  }
}

/** Lets go of what is far above the end, so that the page stays quick; it is read again when it is wanted. */
export function forgetEarlier(id: string): void {
  conversations.change(id, last => {
    if (last.isReading || last.entries.length < 2 * KEPT) return last
    // The time of one's own message comes before that of its record, so nothing is read twice.
    const first = last.entries.findIndex(
      (entry, at) => at >= last.entries.length - KEPT && entry.by === 'user',
    )
    return first < 0 ? last : { ...last, entries: last.entries.slice(first), hasEarlier: true }
  })
}

/**
 * Closes a conversation. Unless something is under way or waits in it, the page lets go of it, and reads it anew when
 * it is opened again.
 */
export function closeConversation(id: string): void {
  const conversation = conversations.get(id)
  if (!conversation || conversation.turns.length > 0 || conversation.entries.some(isWaiting)) return
  // A conversation without messages is in no list from which it could be opened again.
  if (isEmpty(conversation) && drafts.get(id)?.trim()) begun.push(id)
  else if (isEmpty(conversation)) drafts.delete(id)
  conversations.delete(id)
}

/** Closed before anything was said in them, with a text that the user had begun. */
const begun: string[] = []

/** The next new conversation goes on with that. */
export const takeBegun = (): string | undefined => begun.pop()

export const isEmpty = ({ entries, isReading, error }: Conversation): boolean =>
  entries.length === 0 && !isReading && !error

export function forgetConversation(id: string): void {
  conversations.delete(id)
  drafts.delete(id)
}
