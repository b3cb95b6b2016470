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

const MAIL_ADDRESS =
  /(?<![^\s"'<>,;:()@])[^\s"'<>,;:()@]{1,64}@(?:[\p{L}\p{M}\p{N}-]{1,63}\.){1,9}[\p{L}\p{M}\p{N}-]{2,63}/gu
const MOST = 20

/** The mail addresses in a text, each once. */
const addressesIn = (text: string): readonly string[] => [...new Set(text.match(MAIL_ADDRESS))]

/** Whether a text names an account, by the mail address in the account's name. */
export function isAccountNamed(account: string, text: string): boolean {
  const [own, named] = [account, text].map(each => addressesIn(each.toLowerCase()))
  return own?.some(address => named?.includes(address)) ?? false
}

/**
 * The mail addresses in a text that aren't in its beginning. Somebody who has only read that and agrees would miss
 * them.
 */
export function addressesBehind(beginning: string, text: string): string {
  const missed = addressesIn(text).filter(address => !beginning.includes(address))
  const more = missed.length - MOST
  return missed.slice(0, MOST).join(', ') + (more > 0 ? ` and ${more} more addresses` : '')
}
