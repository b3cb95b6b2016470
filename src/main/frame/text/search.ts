import { fold, isWithoutBlanks, wordsOf } from '../../../contract/words.ts'

/** The words of a query, folded and without the signs around them. */
export const wordsIn = (query: string): string[] =>
  fold(query)
    .split(' ')
    .filter(Boolean)
    .map(word => word.replace(/^\p{P}+|\p{P}+$/gu, '') || word)

/**
 * As `wordsIn`, for a question of which any word may be found. Scripts without blanks are split too, or the question
 * would be one long word.
 */
export const wordsWithin = (question: string): string[] =>
  wordsIn(question).flatMap(word => {
    const words = isWithoutBlanks(word) ? wordsOf(word) : []
    return words.length > 0 ? words : word
  })

/** How often a folded text contains a word, also inside of longer words. */
export function occurrences(text: string, word: string): number {
  let count = 0
  for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + word.length)) count++
  return count
}
