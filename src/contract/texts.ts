/** A name, a title, a label: what fits on a line. */
export type ShortText = string
/** What a file holds, or what a task has come to. */
export type LongText = string
/** A picture or a recording, written in letters. */
export type MediaText = string

/** How many characters a page may send. A plain `string` holds an ordinary text, such as a letter; ids are short. */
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

/** Whether a text names an account by the mail address that stands in what the account is called. */
export function isAccountNamed(account: string, text: string): boolean {
  const [own, named] = [account, text].map(each => addressesIn(each.toLowerCase()))
  return own?.some(address => named?.includes(address)) ?? false
}

/** The mail addresses that somebody would miss who agrees to a text and has read only its beginning. */
export function addressesBehind(beginning: string, text: string): string {
  const missed = addressesIn(text).filter(address => !beginning.includes(address))
  const more = missed.length - MOST
  return missed.slice(0, MOST).join(', ') + (more > 0 ? ` and ${more} more addresses` : '')
}
