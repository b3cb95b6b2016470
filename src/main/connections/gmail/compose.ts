export type Recipients = string | readonly (string | undefined)[]

/** What a reply takes from the message that it answers. */
export interface RepliedTo {
  readonly threadId: string
  readonly messageId: string
  readonly subject: string
  readonly from: string
}

interface Headers {
  /** Without it there is no such line: Gmail takes drafts without a recipient, not with an empty one. */
  readonly to: string
  readonly subject: string
  /** The Message-ID of what this answers. */
  readonly inReplyTo?: string
}

/** A draft's text. A reply without recipient or subject of its own takes them from what it answers. */
export function draftMessage(
  to: Recipients,
  subject: string | undefined,
  body: string,
  repliedTo?: RepliedTo,
): string {
  const recipients = [to].flat().filter(Boolean).join(', ')
  const headers = {
    to: recipients || (repliedTo?.from ?? ''),
    subject: subject || answering(repliedTo?.subject ?? ''),
    inReplyTo: onOneLine(repliedTo?.messageId ?? ''),
  }
  return withHeaders(headers, body)
}

/** The subject of a reply. */
export const answering = (subject: string) =>
  !subject || subject.startsWith('Re:') ? subject : `Re: ${subject}`

/** A plain text message as it travels. */
export function withHeaders({ to, subject, inReplyTo }: Headers, body: string): string {
  const lines = [
    'MIME-Version: 1.0',
    to && `To: ${addressList(onOneLine(to))}`,
    `Subject: ${headerText(onOneLine(subject))}`,
    'Content-Type: text/plain; charset=UTF-8',
    ...(inReplyTo ? [`In-Reply-To: ${inReplyTo}`, `References: ${inReplyTo}`] : []),
  ]
  return [...lines.filter(Boolean), '', body].join('\r\n')
}

export const encoded = (message: string): string => Buffer.from(message).toString('base64url')

/** A line break would begin another header. */
const onOneLine = (value: string) => value.replace(/[\r\n]/g, ' ')

/** The names before the addresses in brackets. */
const NAMES = /(?:"[^"]*"|[^",<>]+)(?=<)/g

const addressList = (recipients: string) =>
  recipients.replace(NAMES, name => {
    const [, before, words, after] = /^(\s*)"?(.*?)"?(\s*)$/.exec(name) ?? []
    return isAscii(name) ? name : `${before}${headerText(words ?? '')}${after}`
  })

/** An encoded word holds at most 75 characters, so 45 bytes before they are encoded. */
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
