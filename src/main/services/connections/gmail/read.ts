import { convert } from 'html-to-text'
import { firstPart } from '../../../frame/text/index.ts'
import { type GmailMessage, headersOf, type MessagePart } from './message.ts'

/** One new mail. */
export interface EmailEvent {
  readonly id: string
  readonly threadId: string
  readonly subject: string
  readonly from: string
  readonly to: string
  readonly date: string
  /** When Gmail has accepted it, in milliseconds. `date` is by its sender's clock. */
  readonly receivedAt: number
  readonly snippet: string
  /** The mail's text, or Gmail's snippet if it has none. */
  readonly body: string
}

/** The longest text that is read. Longer ones have something like a log in them, which no model reads. */
const LONGEST_BODY = 100_000

export function eventOf(message: GmailMessage): EmailEvent {
  const header = headersOf(message)
  const snippet = plain(message.snippet ?? '')
  return {
    id: message.id,
    threadId: message.threadId,
    subject: header('Subject') || '(no subject)',
    from: header('From'),
    to: header('To'),
    date: header('Date'),
    receivedAt: Number(message.internalDate),
    snippet,
    body: withoutRest(bodyOf(message.payload) || snippet),
  }
}

function withoutRest(body: string): string {
  const read = firstPart(body, LONGEST_BODY)
  const left = body.length - read.length
  return left > 0 ? `${read}\n[The mail goes on for ${left.toLocaleString('en')} more characters.]` : body
}

/** A mail's text. If there are attachments, it is a part of a part. */
function bodyOf(payload: MessagePart = {}): string {
  const texts = partsOf(payload).filter(({ body, filename }) => body?.data && !filename)
  const part =
    texts.find(({ mimeType }) => mimeType === 'text/plain') ??
    texts.find(({ mimeType }) => mimeType === 'text/html') ??
    payload
  const text = Buffer.from(part.body?.data ?? '', 'base64url').toString('utf8')
  return part.mimeType === 'text/html' ? plain(text) : text
}

const partsOf = (part: MessagePart): MessagePart[] => [part, ...(part.parts ?? []).flatMap(partsOf)]

function plain(html: string): string {
  const read = firstPart(html, LONGEST_HTML)
  return convert(isTooDeep(read) ? read.replace(TAG, ' ') : read, {
    wordwrap: false,
    selectors: [{ selector: 'img', format: 'skip' }],
    limits: { maxDepth: 100 },
  })
}

const LONGEST_HTML = 1_000_000
const TAG = /<(\/?)([a-z][a-z\d]*)\b[^<>]*>/gi
const STANDS_ALONE = /^(area|base|br|col|hr|img|input|link|meta|source|wbr)$/i

/** Anybody can send a mail with elements within each other by the thousand, which would take minutes to read. */
function isTooDeep(html: string): boolean {
  const open = new Map<string, number>()
  let depth = 0
  for (const [, slash, name = ''] of html.matchAll(TAG)) {
    if (STANDS_ALONE.test(name)) continue
    const tag = name.toLowerCase()
    const before = open.get(tag) ?? 0
    if (slash && before === 0) continue
    const by = slash ? -1 : 1
    open.set(tag, before + by)
    depth += by
    if (depth > 1000) return true
  }
  return false
}
