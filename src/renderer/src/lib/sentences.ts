/** Shorter pieces say nothing by themselves. */
const MIN_LENGTH = 9

/** The complete sentences of a growing text, and what is left to go on with. */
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
