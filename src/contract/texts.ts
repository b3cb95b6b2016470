import { mailsIn } from './mails.ts'
import { fold, isMentioned } from './words.ts'

/** A text for one line, such as a name or a title. */
export type ShortText = string
/** A long text, such as a file or the result of a task. */
export type LongText = string
/** A picture or a recording, encoded as text. */
export type MediaText = string

/**
 * How many characters a page may send, by type. A plain `string` has room for a letter. Ids are limited like short
 * texts.
 */
export const LONGEST = {
  ShortText: 500,
  string: 200_000,
  LongText: 2_000_000,
  MediaText: 50_000_000,
} as const

/**
 * Whether a text names an account, by its whole label or the mail address in that. The name of the service names none of
 * several accounts there, and a server of the user's own is a service by itself. A single word, such as “Work”, can mean
 * anything: “List the issues that I can work on.”
 */
export function isAccountNamed(
  { name, platformId }: { readonly name: string; readonly platformId: string },
  text: string,
): boolean {
  const named = mailsIn(text)
  if (mailsIn(name).some(address => named.includes(address))) return true
  const label = fold(name)
  const isLabel =
    label.includes(' ') && !platformId.startsWith('custom_') && label.replace(/\W/g, '_') !== platformId
  return isLabel && isMentioned(label, fold(text))
}

/**
 * The mail addresses in a text that aren't in its beginning. Somebody who has only read that and agrees would miss
 * them.
 */
export function addressesBehind(beginning: string, text: string): string {
  const shown = mailsIn(beginning)
  return mailsIn(text)
    .filter(address => !shown.includes(address))
    .join(', ')
}
