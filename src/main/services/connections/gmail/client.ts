import { address } from '../../../frame/addresses/index.ts'
import { forUser } from '../../../frame/errors/index.ts'
import { getJson, HttpError } from '../../../frame/http/index.ts'
import { getValidAccessToken, withServiceToken } from '../accessToken.ts'
import { type Listed, readPages } from '../pagedLists.ts'
import { namingRefusal, reasonOfRefusal, whenNotTooSoon } from '../refusals.ts'
import {
  type Copies,
  draftMessage,
  encoded,
  type Recipients,
  type RepliedTo,
  replySubject,
  withHeaders,
} from './compose.ts'
import { type GmailMessage, headersOf, isDraft } from './message.ts'
import type { EmailEvent } from './read.ts'

const ME = `${address('gmail')}/gmail/v1/users/me`

type Query = Readonly<Record<string, string | number | readonly string[]>>

/** A path below the user's own mailbox, with its ids and search words encoded. */
function mailbox(path: readonly string[], query: Query = {}): string {
  const search = new URLSearchParams()
  for (const [name, value] of Object.entries(query)) {
    for (const each of [value].flat()) search.append(name, String(each))
  }
  return `${ME}/${path.map(encodeURIComponent).join('/')}${search.size > 0 ? `?${search}` : ''}`
}

const ask = <T>(token: string, where: string, json?: unknown): Promise<T> =>
  getJson<T>(where, { service: 'Gmail', headers: { authorization: `Bearer ${token}` }, json })

type Tested =
  | { readonly ok: true; readonly email: string; readonly messagesTotal?: number }
  | { readonly ok: false; readonly error: string; readonly cause: unknown }

/** Tests a connection by reading the account's profile. */
export async function testGmailConnection(credentialId: string): Promise<Tested> {
  let token: string
  try {
    token = await getValidAccessToken(credentialId)
  } catch (error) {
    return { ok: false, error: `Token error: ${forUser(error, 'sign-in to Google')}`, cause: error }
  }
  try {
    const { emailAddress, messagesTotal } = await ask<{ emailAddress: string; messagesTotal?: number }>(
      token,
      mailbox(['profile']),
    )
    return { ok: true, email: emailAddress, messagesTotal }
  } catch (error) {
    const refused = error instanceof HttpError && error.status !== null
    return {
      ok: false,
      error: refused ? reasonOfRefusal(error) : forUser(error, 'test of Gmail'),
      cause: error,
    }
  }
}

interface MessageList {
  readonly messages?: readonly { readonly id: string }[]
  readonly nextPageToken?: string
}

/**
 * All mail that has arrived since a time, the newest first, without what is known already. If a message can't be read now,
 * all fails: the next call begins at a later time, and would never see that message.
 */
export const checkForNewEmails = (
  credentialId: string,
  sinceMs: number,
  isKnown: (id: string) => boolean = () => false,
): Promise<EmailEvent[]> => withServiceToken(credentialId, token => readNewEmails(token, sinceMs, isKnown))

async function readNewEmails(
  token: string,
  sinceMs: number,
  isKnown: (id: string) => boolean,
): Promise<EmailEvent[]> {
  // The part that reads HTML is large, so it is loaded only when it is needed.
  const { eventOf } = await import('./read.ts')
  const events: EmailEvent[] = []
  let pageToken = ''
  do {
    const { messages = [], nextPageToken = '' } = await namingRefusal(
      'Gmail list',
      ask<MessageList>(
        token,
        mailbox(['messages'], {
          maxResults: 100,
          q: `after:${Math.floor(sinceMs / 1000)}`,
          ...(pageToken && { pageToken }),
        }),
      ),
    )
    for (const { id } of messages) {
      if (isKnown(id)) continue
      const message = await readMessage(token, id)
      if (message && isReceived(message)) events.push(eventOf(message))
    }
    pageToken = nextPageToken
  } while (pageToken)
  return events
}

/** A message; null if it was deleted meanwhile. */
async function readMessage(token: string, id: string, format = 'full'): Promise<GmailMessage | null> {
  try {
    return await whenNotTooSoon(() => ask<GmailMessage>(token, mailbox(['messages', id], { format })))
  } catch (error) {
    if (error instanceof HttpError && error.status === 404) return null
    throw error
  }
}

/**
 * Whether a message was received. Gmail also lists the user's drafts and sent mail. A mail to themselves counts as
 * received.
 */
const isReceived = (message: GmailMessage) =>
  !isDraft(message) && (!isOwn(message) || Boolean(message.labelIds?.includes('INBOX')))

/** Whether the user has written a message. An answer to it goes to whom they have written. */
const isOwn = (message: GmailMessage) => isDraft(message) || Boolean(message.labelIds?.includes('SENT'))

export function applyLabelToThread(
  token: string,
  threadId: string,
  addLabelIds: readonly string[],
  removeLabelIds: readonly string[] = [],
): Promise<unknown> {
  const where = mailbox(['threads', threadId, 'modify'])
  return namingRefusal('applyLabelToThread', ask(token, where, { addLabelIds, removeLabelIds }))
}

/**
 * Creates a draft. With the id of a message it is a reply: it joins the thread, and takes recipient and subject from
 * that message if they aren't given.
 */
export async function createGmailDraft(
  token: string,
  to: Recipients,
  subject: string | undefined,
  body: string,
  replyToId?: string,
  copies?: Copies,
): Promise<unknown> {
  const repliedTo = replyToId ? await readRepliedTo(token, replyToId) : undefined
  const message = {
    raw: encoded(draftMessage(to, subject, body, repliedTo, copies)),
    ...(repliedTo?.threadId && { threadId: repliedTo.threadId }),
  }
  return namingRefusal('createGmailDraft', ask(token, mailbox(['drafts']), { message }))
}

/** The recipient and the subject of a reply to a message, and who has written that. Undefined if there is no such message. */
export async function readReply(
  token: string,
  messageId: string,
): Promise<Pick<RepliedTo, 'to' | 'from' | 'subject'> | undefined> {
  const repliedTo = await readRepliedTo(token, messageId)
  return repliedTo && { ...repliedTo, subject: replySubject(repliedTo.subject) }
}

async function readRepliedTo(token: string, id: string): Promise<RepliedTo | undefined> {
  const query = { format: 'metadata', metadataHeaders: ['Message-ID', 'Subject', 'From', 'Reply-To', 'To'] }
  try {
    const message = await ask<GmailMessage>(token, mailbox(['messages', id], query))
    const header = headersOf(message)
    return {
      threadId: message.threadId,
      messageId: header('Message-ID'),
      subject: header('Subject'),
      from: header('From'),
      to: (isOwn(message) && header('To')) || header('Reply-To') || header('From'),
    }
  } catch (error) {
    // The draft is useful even if it isn't in its thread.
    if (error instanceof HttpError && error.status !== null) return undefined
    throw error
  }
}

/** The id of the newest mail that a search finds. Nobody has got a draft, so nothing can answer it. */
export async function findGmailMessage(token: string, q: string): Promise<string | undefined> {
  const listed = ask<MessageList>(token, mailbox(['messages'], { q: onOwnDays(q), maxResults: 10 }))
  const { messages = [] } = await namingRefusal('findGmailMessage', listed)
  for (const { id } of messages) {
    const message = await readMessage(token, id, 'minimal')
    if (message && !isDraft(message)) return id
  }
  return undefined
}

/** Gmail begins the days in a search at midnight in California, unless it gets the seconds of the user's own. */
const onOwnDays = (q: string): string =>
  q.replace(
    /\b(after|newer|before|older):(\d{4})[/-](\d\d?)[/-](\d\d?)(?![\d/-])/g,
    (_, when: string, ...[year, month, day]: string[]) => {
      const midnight = new Date(Number(year), Number(month) - 1, Number(day))
      return `${/after|newer/.test(when) ? 'after' : 'before'}:${midnight.getTime() / 1000}`
    },
  )

interface Threads {
  readonly threads?: readonly { readonly id: string }[]
  readonly nextPageToken?: string
}

export const searchGmailThreads = (token: string, q: string, maxResults = 20, from = ''): Promise<Threads> =>
  namingRefusal(
    'searchGmailThreads',
    ask(token, mailbox(['threads'], { q: onOwnDays(q), maxResults, ...(from && { pageToken: from }) })),
  )

interface Thread {
  readonly messages?: readonly GmailMessage[]
}

/** A thread, told by its newest message that was sent, or else by a draft. */
interface FoundThread {
  readonly id: string
  /** The id of the message that an answer follows. */
  readonly messageId?: string
  readonly subject?: string
  readonly from?: string
  readonly date?: string
  /** The beginning of the message, or all of it where threads are read in full. */
  readonly text?: string
  readonly earlierMessages?: number
  readonly state?: string
  /** That an answer was begun below it. */
  readonly draft?: string
  readonly attachments?: readonly string[]
}

type Format = 'metadata' | 'full'

const ASKED_AT_ONCE = 5

/** The threads that a search finds, up to `most`, each with its newest message. */
export async function findGmailThreads(
  token: string,
  query: string,
  most: number,
  format?: Format,
): Promise<Listed<FoundThread>> {
  const listed = await readPages(most, async from => {
    const { threads = [], nextPageToken: next } = await searchGmailThreads(token, query, most, from)
    return { entries: threads, next }
  })
  const entries: FoundThread[] = []
  for (let at = 0; at < listed.entries.length; at += ASKED_AT_ONCE) {
    const some = listed.entries.slice(at, at + ASKED_AT_ONCE).map(({ id }) => readNewest(token, id, format))
    entries.push(...(await Promise.all(some)))
  }
  return { ...listed, entries }
}

/** The newest message of a thread. Nobody has got a draft, so it tells nothing of what was said, and nothing can answer it. */
export async function readNewest(token: string, id: string, format?: Format): Promise<FoundThread> {
  const { messages = [] } = await getGmailThread(token, id, format)
  const newest = messages.findLast(each => !isDraft(each)) ?? messages.at(-1)
  if (!newest) return { id }
  const { eventOf } = await import('./read.ts')
  const { subject, from, date, state, body: text, attachments } = eventOf(newest)
  const earlierMessages = messages.length - 1 || undefined
  const draft = newest === messages.at(-1) ? undefined : 'an answer is drafted, but was never sent'
  return { subject, from, date, state, text, attachments, draft, earlierMessages, id, messageId: newest.id }
}

export const getGmailThread = (
  token: string,
  threadId: string,
  format: Format = 'metadata',
): Promise<Thread> =>
  namingRefusal(
    'getGmailThread',
    whenNotTooSoon(() => ask(token, mailbox(['threads', threadId], { format }))),
  )

/** The messages of a thread with their texts. */
export async function readGmailThread(token: string, threadId: string): Promise<unknown> {
  const { messages = [] } = await getGmailThread(token, threadId, 'full')
  const { eventOf } = await import('./read.ts')
  return {
    messages: messages.map(message => ({
      ...eventOf(message),
      snippet: undefined,
      receivedAt: undefined,
    })),
  }
}

export function sendGmailMessage(token: string, to: string, subject: string, body: string): Promise<unknown> {
  const raw = encoded(withHeaders({ to, subject }, body))
  return namingRefusal('sendGmailMessage', ask(token, mailbox(['messages', 'send']), { raw }))
}

export const listGmailLabels = (token: string): Promise<unknown> =>
  namingRefusal('listGmailLabels', ask(token, mailbox(['labels'])))
