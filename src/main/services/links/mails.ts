import { isSpelt } from './addresses.ts'

const WRITTEN = /(?<![\p{L}\p{M}\p{N}.+_%-])[\p{L}\p{M}\p{N}.+_%-]+@[\p{L}\p{M}\p{N}.-]+/gu

/** The mail addresses in a text, in small letters. Some scripts need no blank around them: these are also read without it. */
export const mailsIn = (text: string): string[] => [
  ...new Set(
    (text.toLowerCase().match(WRITTEN) ?? [])
      .flatMap(written => [written, ...(written.match(/[!-~]+@[!-~]+/) ?? [])])
      .map(each => each.replace(/^[^\p{L}\p{N}]+|[^\p{L}\p{N}]+$/gu, '')),
  ),
]

const partsOf = (address: string) => address.split(/[^\p{L}\p{M}\p{N}]+/u)

/** Whether a mail address stands in a text, perhaps spelt out, as in "bob at example dot org", or as a part of something else. */
export const mentionsMail = (text: string, address: string): boolean =>
  text.toLowerCase().includes(address) || isSpelt(text, partsOf(address))

/** As `mentionsMail`, for this very address: "bob@example.com" doesn't name "bob@example.co". */
export const namesMail = (text: string, address: string): boolean =>
  mailsIn(text).includes(address) || isSpelt(text.replace(WRITTEN, '\n'), partsOf(address))
