/**
 * Shortened words that stand before names and German nouns. Before a small letter they needn't be listed, since no
 * sentence begins there.
 */
const SHORTENED = 'Mrs|Prof|Abs|Tel|Str|bzw|evtl|ggf|inkl|vgl'
/**
 * What can stand before a full stop that ends no sentence: two other full stops, a number as in "3. Januar", or a short
 * word as in "z. B." and "Dr. Lamp".
 */
const GOES_ON = `\\.\\.|(?<![\\p{L}\\p{M}\\p{N}])(?:\\p{N}+|(?:\\p{L}\\p{M}*){1,2}|${SHORTENED})`

/** A number after a shortened word, as in "Fig. 2" and "Abb. 3". */
const NUMBERED = '(?<=(?<!\\p{L})\\p{Lu}\\p{Ll}{1,3}\\.\\s+)\\p{N}'

const BREAKS = [
  /(?<=[!?।؟])\s+/,
  new RegExp(`(?<=(?<!${GOES_ON})\\.)\\s+(?=[^\\s\\p{Ll}])(?!${NUMBERED})`, 'u'),
  // Some scripts write no blank after a sentence. A closing mark still belongs to it.
  /(?<=[。！？][」』”’）]*)(?=[^。！？」』”’）])/,
  // An empty line, and the next item of a list.
  /\n\s*\n\s*/,
  /\n\s*(?=(?:[-*•]|\d+\.)\s)/,
]
export const SENTENCE_BREAK = new RegExp(BREAKS.map(({ source }) => source).join('|'), 'u')

export const splitSentences = (text: string): string[] =>
  text
    .split(SENTENCE_BREAK)
    .map(sentence => sentence.trim())
    .filter(Boolean)
