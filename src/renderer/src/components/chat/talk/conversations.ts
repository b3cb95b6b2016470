import type { ChiefLive } from '../../../../../contract/index.ts'
import type { Entry, Said } from '../../../../shared/conversation/entry.ts'
import { announceEntry } from '../../../../shared/spoken/words.ts'
import { createValue } from '../../../lib/value.ts'
import { createRecords } from './records.ts'

/** What the page knows of an open conversation. */
export interface Conversation {
  readonly entries: readonly Entry[]
  /** The turns under way, by their ids. */
  readonly turns: readonly string[]
  readonly isReading: boolean
  readonly hasEarlier: boolean
  /** Why messages could not be read. */
  readonly error: string | null
  /** What the user has to know about the message in the field. */
  readonly notice: string | null
  /** What the user has sent while a reply was being written. It is the next message. */
  readonly next: string | null
}

export const conversations = createRecords<Conversation>()
export const drafts = createRecords<string>()
/** The one that the user sees. */
export const shownConversation = createValue<string | null>(null)
/** The replies that are being written, by the ids of their turns. */
export const lives = createRecords<ChiefLive>()

export const joined = (...texts: readonly (string | null | undefined)[]) => texts.filter(Boolean).join('\n\n')

interface BegunChat {
  readonly shown: string | null
  /** By conversation. */
  readonly unsent: Readonly<Record<string, string>>
}

/** Where the user was, and what they had written and not yet sent, for the next start. */
export const begunChat = {
  name: 'chat',
  now(): BegunChat | null {
    const ids = new Set([...conversations.ids(), ...drafts.ids()])
    const texts = [...ids].map(id => [id, joined(conversations.get(id)?.next, drafts.get(id))] as const)
    const unsent = Object.fromEntries(texts.filter(([, text]) => text))
    const shown = shownConversation.get()
    return shown || Object.keys(unsent).length > 0 ? { shown, unsent } : null
  },
  resume({ shown, unsent }: BegunChat): void {
    shownConversation.set(shown)
    for (const [id, text] of Object.entries(unsent)) drafts.set(id, text)
  },
  follow(tell: () => void): void {
    for (const { follow } of [conversations, drafts, shownConversation]) follow(tell)
  },
}

export const newConversation: Conversation = {
  entries: [],
  turns: [],
  isReading: false,
  hasEarlier: false,
  error: null,
  notice: null,
  next: null,
}

/**
 * What can be stopped in it: the actions that the user has approved, by the tokens of their questions, and its turns. An
 * action can wait for a turn's end, and would begin if that was stopped first.
 */
export const underWayIn = ({ turns, entries }: Conversation): readonly string[] => [
  ...entries.flatMap(entry =>
    entry.by === 'chief' && entry.proposal?.isUnderWay && entry.proposal.token ? entry.proposal.token : [],
  ),
  ...turns,
]

/** Takes a notice away everywhere, once it isn't so any more. */
export function endNotice(notice: string): void {
  for (const id of conversations.ids())
    conversations.change(id, last => (last.notice === notice ? { ...last, notice: null } : last))
}

export function addEntry(id: string, entry: Entry): void {
  conversations.change(id, last => ({ ...last, entries: [...last.entries, entry] }))
  announceEntry(entry, id !== shownConversation.get())
}

export const changeEntry = (id: string, entryId: string, change: (entry: Entry) => Entry): void =>
  conversations.change(id, last => ({
    ...last,
    entries: last.entries.map(entry => (entry.id === entryId ? change(entry) : entry)),
  }))

export const changeSaid = (id: string, entryId: string, change: Partial<Said>): void =>
  changeEntry(id, entryId, entry => (entry.by === 'chief' ? { ...entry, ...change } : entry))

/** The reply to a turn begins, with nothing in it yet. */
export function beginReply(id: string, turnId: string): void {
  lives.set(turnId, { text: '', actions: [] })
  addEntry(id, { id: turnId, at: new Date().toISOString(), by: 'chief', text: '', isLive: true })
  conversations.change(id, last => ({ ...last, turns: [...last.turns, turnId] }))
}

/** Ends a reply with what was answered. Without an answer, the reply is removed. */
export function endReply(id: string, turnId: string, reply: Partial<Said> | null): void {
  conversations.change(id, last => ({
    ...last,
    notice: null,
    turns: last.turns.filter(each => each !== turnId),
    entries: reply ? last.entries : last.entries.filter(entry => entry.id !== turnId),
  }))
  if (reply) changeSaid(id, turnId, { ...reply, at: new Date().toISOString(), isLive: false })
  lives.delete(turnId)
  const entry = reply && conversations.get(id)?.entries.find(each => each.id === turnId)
  if (entry) announceEntry(entry, id !== shownConversation.get())
}
