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

const plain = (html: string): string =>
  convert(html, { wordwrap: false, selectors: [{ selector: 'img', format: 'skip' }] })
