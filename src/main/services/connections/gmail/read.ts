import { convert, type FormatCallback } from 'html-to-text'
import { firstPart, localMinute } from '../../../frame/text/index.ts'
import { type GmailMessage, headersOf, isDraft, type MessagePart } from './message.ts'

/** One new mail. */
export interface EmailEvent {
  readonly id: string
  readonly threadId: string
  readonly subject: string
  readonly from: string
  readonly to: string
  /** When it has arrived, by the user's own clock. The sender's can be in another zone, or wrong. */
  readonly date: string
  /** The same in milliseconds. */
  readonly receivedAt: number
  /** Only of a draft: that nobody has got it. */
  readonly state?: string
  readonly snippet: string
  /** The mail's text, or Gmail's snippet if it has none. */
  readonly body: string
  /** The names of attached files. */
  readonly attachments?: readonly string[]
}

/** The longest text that is read. Longer ones have something like a log in them, which no model reads. */
const LONGEST_BODY = 100_000

export function eventOf(message: GmailMessage): EmailEvent {
  const header = headersOf(message)
  const snippet = plain(message.snippet ?? '')
  const body = bodyOf(message.payload, true)
  const attachments = partsOf(message.payload).flatMap(({ filename }) => filename || [])
  return {
    id: message.id,
    threadId: message.threadId,
    subject: header('Subject') || '(no subject)',
    from: header('From'),
    to: header('To'),
    date: message.internalDate ? localMinute(new Date(Number(message.internalDate))) : header('Date'),
    receivedAt: Number(message.internalDate),
    ...(isDraft(message) && { state: 'a draft, which was never sent' }),
    snippet,
    body: withoutRest(body.trim() ? body : snippet),
    ...(attachments.length > 0 && { attachments }),
  }
}

function withoutRest(body: string): string {
  const read = firstPart(body, LONGEST_BODY)
  const left = body.length - read.length
  return left > 0 ? `${read}\n[The mail goes on for ${left.toLocaleString('en')} more characters.]` : body
}

/**
 * A mail's text, whole: a new part can begin below each picture, or with a mailing list's footer. Only alternatives say the same
 * twice. Attached files and mails stay out.
 */
function bodyOf(part: MessagePart = {}, isWhole = false): string {
  const { filename, body, parts = [] } = part
  const type = typeOf(part)
  // What is all that there is of a mail is its text, whatever a device calls it.
  if (!isWhole && (filename || type.startsWith('message/'))) return ''
  const texts = parts.map(each => ({ each, text: bodyOf(each) })).filter(({ text }) => text.trim())
  if (type === 'multipart/alternative') {
    const best = texts.find(({ each }) => typeOf(each) === 'text/plain') ?? texts[0]
    const fuller = texts.find(({ text }) => isOnlyRemark(best?.text ?? '', text))
    return (fuller ?? best)?.text ?? ''
  }
  if (parts.length > 0) return texts.map(({ text }) => text.trimEnd()).join('\n\n')
  if (!['', 'text/plain', 'text/html'].includes(type) && !(isWhole && type.startsWith('text/'))) return ''
  const text = Buffer.from(body?.data ?? '', 'base64url').toString('utf8')
  return type === 'text/html' ? plain(text) : text
}

/** The longest plain text that may only say where the real one is, such as “See HTML version”. */
const LONGEST_REMARK = 500

const isOnlyRemark = (text: string, other: string): boolean => {
  const [length, whole] = [text, other].map(each => each.replace(/https?:\S+|\s+/g, ' ').length) as [
    number,
    number,
  ]
  return length < LONGEST_REMARK && whole > 2 * length
}

const typeOf = ({ mimeType = '' }: MessagePart): string => mimeType.toLowerCase()

/** The parts of a mail itself, without those of attached mails. */
const partsOf = (part: MessagePart = {}): MessagePart[] =>
  part.filename || part.mimeType?.startsWith('message/')
    ? [part]
    : [part, ...(part.parts ?? []).flatMap(partsOf)]

/** Cells that stand beside each other are no single word. */
const cell: FormatCallback = ({ children }, walk, builder) => {
  walk(children, builder)
  builder.addInline(' ', {})
}

function plain(html: string): string {
  const read = firstPart(html, LONGEST_HTML)
  return convert(isTooDeep(read) ? read.replace(TAG, ' ') : read, {
    wordwrap: false,
    selectors: [
      { selector: 'a', options: { hideLinkHrefIfSameAsText: true } },
      { selector: 'img', format: 'skip' },
      { selector: 'tr', format: 'block', options: { leadingLineBreaks: 1, trailingLineBreaks: 1 } },
      { selector: 'th', format: 'cell' },
      { selector: 'td', format: 'cell' },
    ],
    formatters: { cell },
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
