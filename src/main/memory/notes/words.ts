/** Shorter words are never searched for. */
export const SHORTEST = 4

/**
 * All words that were met in notes, one after the other, and where each ends. Their numbers take their place in what is
 * kept of a note, so that thousands of notes fit in memory.
 */
const numbers = new Map<string, number>()
const ends: number[] = []
let vocabulary = ''

/** Letters as a search compares them: "Öztürk" is "ozturk". Each stands where it stood in composed text. */
export const fold = (text: string): string =>
  text
    .normalize('NFC')
    .replace(/[\u0080-\uffff]/g, letter => letter.normalize('NFD').charAt(0))
    .toLowerCase()

/** The numbers of a text's words, each as often as it occurs. */
export function wordsOf(text: string): Uint32Array {
  const words = fold(text).match(/[a-z0-9]{4,}/g) ?? []
  return new Uint32Array(words.map(numberOf))
}

/** How often the keywords occur in each known word, by its number; a repeated keyword counts each time. */
export function weigh(keywords: readonly string[]): Uint32Array {
  const weights = new Uint32Array(ends.length)
  const times = new Map<string, number>()
  for (const keyword of keywords) times.set(keyword, (times.get(keyword) ?? 0) + 1)
  for (const [keyword, count] of times) {
    let number = 0
    let at = vocabulary.indexOf(keyword)
    while (at >= 0) {
      while (at >= (ends[number] as number)) number++
      weights[number] = (weights[number] as number) + count
      at = vocabulary.indexOf(keyword, at + keyword.length)
    }
  }
  return weights
}

export function scoreOf(words: Uint32Array, weights: Uint32Array): number {
  let score = 0
  for (const word of words) score += weights[word] as number
  return score
}

function numberOf(word: string): number {
  const known = numbers.get(word)
  if (known !== undefined) return known
  vocabulary += `${word} `
  ends.push(vocabulary.length)
  numbers.set(word, ends.length - 1)
  return ends.length - 1
}
