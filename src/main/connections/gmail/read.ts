/*
 * Flattens a Gmail message into an event of plain strings, with markup removed and the body cut to
 * `LONGEST_BODY`. Missing headers become empty strings, except for the subject, which gets a
 * placeholder.
 */
import { convert } from 'html-to-text'
import { firstPart } from '../../text/index.ts'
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
  /** Its text, or the snippet when it has none of its own. */
  readonly body: string
}

const LONGEST_BODY = 2000

export function eventOf(message: GmailMessage): EmailEvent {
  const header = headersOf(message)
  // Gmail escapes HTML characters in snippets, so `&amp;` has to become `&` here.
  const snippet = plain(message.snippet ?? '')
  return {
    id: message.id,
    threadId: message.threadId,
    subject: header('Subject') || '(no subject)',
    from: header('From'),
    to: header('To'),
    date: header('Date'),
    snippet,
    body: firstPart(bodyOf(message.payload) || snippet, LONGEST_BODY),
  }
}

/**
 * Looks only at the direct parts. Where none is plain text, the payload's own body counts, and if
 * that is empty `eventOf` uses the snippet.
 */
function bodyOf(payload: MessagePart = {}): string {
  const part = payload.parts?.find(({ mimeType }) => mimeType === 'text/plain') ?? payload
  const text = Buffer.from(part.body?.data ?? '', 'base64url').toString('utf8')
  return part.mimeType === 'text/html' ? plain(text) : text
}

const plain = (html: string): string =>
  convert(html, { wordwrap: false, selectors: [{ selector: 'img', format: 'skip' }] })
