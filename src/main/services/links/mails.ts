const WRITTEN = /(?<![\p{L}\p{M}\p{N}.+_%-])[\p{L}\p{M}\p{N}.+_%-]+@[\p{L}\p{M}\p{N}.-]+/gu

/** The mail addresses in a text, in small letters. Some scripts need no blank around them: these are also read without it. */
export const mailsIn = (text: string): string[] => [
  ...new Set(
    (text.normalize('NFKC').toLowerCase().match(WRITTEN) ?? [])
      .flatMap(written => [written, ...(written.match(/[!-~]+@[!-~]+/) ?? [])])
      .map(each => each.replace(/^[^\p{L}\p{N}]+|[^\p{L}\p{N}]+$/gu, '')),
  ),
]
