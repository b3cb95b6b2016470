import { escaped } from '../oauth/resultPage.ts'

export type Recipients = string | readonly (string | undefined)[]

/** What a reply takes from the message that it answers. */
export interface RepliedTo {
  readonly threadId: string
  readonly messageId: string
  readonly subject: string
  readonly from: string
  /** Whom the reply goes to. */
  readonly to: string
}

/** Who gets a copy, as far as somebody does. */
export interface Copies {
  readonly cc?: string
  readonly bcc?: string
}

interface Headers extends Copies {
  /** Empty for a draft without a recipient. The header is then left out, since Gmail doesn't accept an empty one. */
  readonly to: string
  readonly subject: string
  /** The Message-ID of the message that this one answers. */
  readonly inReplyTo?: string
}

/** The text of a draft. If a reply has no recipient or subject, they are taken from the message that it answers. */
export function draftMessage(
  to: Recipients,
  subject: string | undefined,
  body: string,
  repliedTo?: RepliedTo,
  copies: Copies = {},
): string {
  const recipients = [to].flat().filter(Boolean).join(', ')
  const headers = {
    ...copies,
    to: recipients || (repliedTo?.to ?? ''),
    subject: subject || replySubject(repliedTo?.subject ?? ''),
    inReplyTo: onOneLine(repliedTo?.messageId ?? ''),
  }
  return withHeaders(headers, asHtml(body), 'html')
}

/**
 * The signs at its end belong to the sentence, but a bracket may be its own. Chinese, Japanese and Korean sentences go on
 * without a blank.
 */
const LINK =
  /(https?:\/\/[^\s<>"“”«»—\u3000-\u9fff\uac00-\ud7af\uff00-\uffef]+(?<=[\p{L}\p{N}/=_-]|\/[^\s()]*\([^\s()]+\)))/giu

/**
 * Whether it can't be told if a link ends here, as in “/wiki/日本”, or before, as in “example.org’da”. Then the reader’s own
 * program decides.
 */
const isOpen = (link: string, next = '') =>
  (/[/=_-]$/.test(link) && /^\p{L}/u.test(next)) || /(?:&#39;|’)\p{L}+$/u.test(link)

/** Gmail’s page breaks plain text after some 70 characters a line when a draft is sent from there. */
function asHtml(text: string): string {
  const parts = text
    .replaceAll('\t', '    ')
    // Pages show several blanks as one, and none where a line begins.
    .replace(/ (?= )|^ /gm, '\u00a0')
    .split(LINK)
    .map(escaped)
  return parts
    .map((part, at) =>
      at % 2 === 1 && !isOpen(part, parts[at + 1]) ? `<a href="${part}">${part}</a>` : part,
    )
    .join('')
    .replace(/\r?\n/g, '<br>\r\n')
}

/** The subject of a reply. */
export const replySubject = (subject: string) =>
  !subject || subject.startsWith('Re:') ? subject : `Re: ${subject}`

/** A message in the form in which it is sent. */
export function withHeaders(
  { to, cc, bcc, subject, inReplyTo }: Headers,
  body: string,
  type: 'plain' | 'html' = 'plain',
): string {
  const lines = [
    'MIME-Version: 1.0',
    to && `To: ${addressList(onOneLine(to))}`,
    cc && `Cc: ${addressList(onOneLine(cc))}`,
    bcc && `Bcc: ${addressList(onOneLine(bcc))}`,
    `Subject: ${headerText(onOneLine(subject))}`,
    `Content-Type: text/${type}; charset=UTF-8`,
    ...(inReplyTo ? [`In-Reply-To: ${inReplyTo}`, `References: ${inReplyTo}`] : []),
  ]
  return [...lines.filter(Boolean), '', body].join('\r\n')
}

export const encoded = (message: string): string => Buffer.from(message).toString('base64url')

/** Keeps a value on one line, since a line break in it would begin another header. */
const onOneLine = (value: string) => value.replace(/[\r\n]/g, ' ')

/** Finds the names that stand before addresses in brackets. */
const NAMES = /(?:"[^"]*"|[^",<>]+)(?=<)/g

const addressList = (recipients: string) =>
  recipients.replace(NAMES, name => {
    const [, before, words, after] = /^(\s*)"?(.*?)"?(\s*)$/.exec(name) ?? []
    return isAscii(name) ? name : `${before}${headerText(words ?? '')}${after}`
  })

/** An encoded word may have 75 characters, which is 45 bytes before they are encoded. */
const WORD_BYTES = 45

/** Headers are ASCII; anything else is written as encoded words (RFC 2047), none of which ends within a character. */
function headerText(text: string): string {
  if (isAscii(text)) return text
  const words = ['']
  for (const character of text) {
    const longer = `${words.at(-1)}${character}`
    if (Buffer.byteLength(longer) > WORD_BYTES) words.push(character)
    else words[words.length - 1] = longer
  }
  return words.map(word => `=?UTF-8?B?${Buffer.from(word).toString('base64')}?=`).join(' ')
}

const isAscii = (text: string) => /^[\x20-\x7e]*$/.test(text)
