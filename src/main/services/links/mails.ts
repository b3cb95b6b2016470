import { isSpelt } from './addresses.ts'

const WRITTEN = /(?<![\p{L}\p{M}\p{N}.+_%-])[\p{L}\p{M}\p{N}.+_%-]+@[\p{L}\p{M}\p{N}.-]+/gu

/** A text in small letters, without signs that nobody sees, and with each of the others in its usual form. */
const plain = (text: string) =>
  text
    .normalize('NFKC')
    .replace(/\p{Cf}/gu, '')
    .toLowerCase()

/** The mail addresses in a text, in small letters. Some scripts need no blank around them: these are also read without it. */
export const mailsIn = (text: string): string[] => [
  ...new Set(
    (plain(text).match(WRITTEN) ?? [])
      .flatMap(written => [written, ...(written.match(/[!-~]+@[!-~]+/) ?? [])])
      .map(each => each.replace(/^[^\p{L}\p{N}]+|[^\p{L}\p{N}]+$/gu, '')),
  ),
]

/**
 * Whether a mail address or its domain stands in a text, perhaps spelt out, as in "bob at example dot org", or as a part of
 * something else.
 */
export const mentions = (text: string, address: string): boolean =>
  plain(text).includes(address) || isSpelt(plain(text), address.split(/[^\p{L}\p{M}\p{N}]+/u))
