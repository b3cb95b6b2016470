/**
 * Text as it is compared, in any alphabet: who repeats a word writes its capitals, accents, hyphens, apostrophes and
 * blanks in their own way.
 */
export const fold = (text: string): string =>
  text
    .normalize('NFKD')
    .replace(/\p{M}+/gu, '')
    .replace(/[\u2010-\u2015]/g, '-')
    .replace(/[‘’]/g, "'")
    .toLowerCase()
    .replace(/\s+/g, ' ')
    .trim()

/** The words of a query as they are compared, without the signs around them. */
export const wordsIn = (query: string): string[] =>
  fold(query)
    .split(' ')
    .filter(Boolean)
    .map(word => word.replace(/^\p{P}+|\p{P}+$/gu, '') || word)

/** How often a word occurs in a folded text, inside of longer words too. */
export function occurrences(text: string, word: string): number {
  let count = 0
  for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + word.length)) count++
  return count
}
