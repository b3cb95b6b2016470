/** Shortened words before names and German nouns; before a small letter, no full stop ends a sentence. */
const SHORTENED = 'Mrs|Prof|Abs|Tel|Str|bzw|evtl|ggf|inkl|vgl'
/** What a full stop ends no sentence after: two others, a number as in "3. Januar", "z. B.", "Dr. Lamp". */
const GOES_ON = `\\.\\.|(?<![\\p{L}\\p{M}\\p{N}])(?:\\p{N}+|(?:\\p{L}\\p{M}*){1,2}|${SHORTENED})`

/** "Fig. 2", "Abb. 3" */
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
