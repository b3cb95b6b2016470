// Each pattern begins only once in a row of signs: a page with a long one would hold up the whole application.
const WRITTEN = /(?<![\p{L}\p{M}\p{N}.+_%-])[\p{L}\p{M}\p{N}.+_%-]+@[\p{L}\p{M}\p{N}.-]+/gu
const WITHOUT_BLANKS = /(?<![\p{sc=Latn}!-~])[!-~]+@[!-~]+(?![\p{sc=Latn}!-~])/u
/** Services' answers can stand in a text as JSON. The letters of a line's end or a “<” would belong to the address after it. */
const SIGN_IN_JSON = /\\(?:[nrt]|u[\da-f]{4})/g
/** Some languages add endings to an address, as in “bob@firm.example-nek”. No domain ends like that. */
const ENDING = /(?<=\.\p{L}+)-\p{L}+$/u

/** The mail addresses in a text, in small letters. Some scripts need no blank around them: these are also read without it. */
export const mailsIn = (text: string): string[] => [
  ...new Set(
    (text.normalize('NFKC').toLowerCase().replace(SIGN_IN_JSON, ' ').match(WRITTEN) ?? [])
      .flatMap(written => [written, ...(written.match(WITHOUT_BLANKS) ?? [])])
      .flatMap(each => each.match(/[\p{L}\p{N}].*[\p{L}\p{N}]/u) ?? [])
      .map(each => each.replace(ENDING, '')),
  ),
]
