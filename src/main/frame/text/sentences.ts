/** Shortened words before names and German nouns; before a small letter, no full stop ends a sentence. */
const SHORTENED = 'Mrs|Prof|Abs|Co|Tel|Str|bzw|evtl|ggf|inkl|vgl'
/** As in "3. Januar"; a year, a date and a time can end a sentence. */
const ORDINAL = '(?<![.:])\\p{N}{1,2}'
/** "z. B.", "Dr. Lamp". What has a vowel is a word: "Call me. I am in." */
const LETTERS = '\\p{L}\\p{M}*|(?:(?![aeiouyAEIOUY])\\p{L}\\p{M}*){2}'
/** What a full stop ends no sentence after, besides two others. */
const GOES_ON = `\\.\\.|(?<![\\p{L}\\p{M}\\p{N}])(?:${ORDINAL}|${LETTERS}|${SHORTENED})`

/** "Fig. 2", "Abb. 3", "ca. 5" */
const NUMBERED = '(?<=(?<!\\p{L})(?:\\p{Lu}\\p{Ll}{1,3}|\\p{L}{2})\\.\\s+)\\p{N}'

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
