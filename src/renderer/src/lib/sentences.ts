/** The least length of a sentence. Shorter pieces are left with the next one, since they say nothing alone. */
const MIN_LENGTH = 9

/** The complete sentences of a text that is still growing, and the rest of it. */
export function cutSentences(text: string): { sentences: string[]; rest: string } {
  const sentences: string[] = []
  let from = 0
  for (const { index, 0: end } of text.matchAll(/[.!?]\s+|\n/g)) {
    const sentence = text.slice(from, index + 1).trim()
    if (sentence.length >= MIN_LENGTH) sentences.push(sentence)
    from = index + end.length
  }
  return { sentences, rest: text.slice(from) }
}
