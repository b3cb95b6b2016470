import { isSpelt } from './addresses.ts'

const WRITTEN = /(?<![\p{L}\p{M}\p{N}.+_%-])[\p{L}\p{M}\p{N}.+_%-]+@[\p{L}\p{M}\p{N}.-]+/gu

/** A word in brackets that stands for a sign, as in "bob (at) firm (dot) example". */
const SIGN = String.raw`\s?[([{]\s?\p{L}+\s?[)\]}]\s?`
const SPELT = new RegExp(
  String.raw`(?<![\p{L}\p{M}\p{N}.+_%-])([\p{L}\p{M}\p{N}.+_%-]+)${SIGN}([\p{L}\p{M}\p{N}-]+(?:(?:\.|${SIGN})[\p{L}\p{M}\p{N}-]+)+)`,
  'gu',
)

/** A text in small letters, without signs that nobody sees, and with each of the others in its usual form. */
const plain = (text: string) =>
  text
    .normalize('NFKC')
    .replace(/\p{Cf}/gu, '')
    .toLowerCase()

const usual = (text: string) =>
  plain(text).replace(SPELT, (_, name, domain) => `${name}@${domain.replace(new RegExp(SIGN, 'gu'), '.')}`)

/** The mail addresses in a text, in small letters. Some scripts need no blank around them: these are also read without it. */
export const mailsIn = (text: string): string[] => [
  ...new Set(
    (usual(text).match(WRITTEN) ?? [])
      .flatMap(written => [written, ...(written.match(/[!-~]+@[!-~]+/) ?? [])])
      .map(each => each.replace(/^[^\p{L}\p{N}]+|[^\p{L}\p{N}]+$/gu, '')),
  ),
]

/** Nobody spells out more, and the search takes twice as long with each. */
const MOST_PARTS = 8

const partsOf = (address: string) => address.split(/[^\p{L}\p{M}\p{N}]+/u)

/**
 * Whether a mail address or its domain stands in a text, perhaps spelt out, as in "bob at example dot org", or as a part of
 * something else.
 */
export const mentions = (text: string, address: string): boolean =>
  plain(text).includes(address) ||
  (partsOf(address).length <= MOST_PARTS && isSpelt(plain(text), partsOf(address)))

/** How the signs of an address are dictated. Any other word could be one of an ordinary sentence. */
const DICTATED: Readonly<Record<string, string>> = {
  '@': String.raw`(?:\s*@\s*|\s+at\s+)`,
  '.': String.raw`(?:\.|\s+dot\s+)`,
  '+': String.raw`\+`,
}

/**
 * Whether a text names this very address, as somebody writes or dictates it. “Send Bob the invoice by email” doesn't name
 * bob@invoice.email, nor does bob@example.com name bob@example.co.
 */
export function namesMail(text: string, address: string): boolean {
  const spoken = address.replace(/[^\p{L}\p{M}\p{N}]/gu, sign => DICTATED[sign] ?? sign)
  const isDictated = new RegExp(String.raw`(?<![\p{L}\p{N}])${spoken}(?![\p{L}\p{N}])`, 'u')
  return mailsIn(text).includes(address) || isDictated.test(usual(text).replace(WRITTEN, '\n'))
}
