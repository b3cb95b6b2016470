/**
 * Accents, and the points of Hebrew and Arabic. In other scripts such signs are vowels and consonants, and make a
 * difference: राम isn't रीमा.
 */
const ACCENTS = /[\u0300-\u036f\u0590-\u06ff](?<=\p{M})/gu

/**
 * A text in a form in which it can be compared, in any alphabet. People write capitals, accents, hyphens, apostrophes
 * and blanks in different ways.
 */
export const fold = (text: string): string =>
  text
    .normalize('NFKD')
    .replace(ACCENTS, '')
    // Without this, か would be found in が.
    .normalize('NFC')
    .replace(/[\u2010-\u2015]/g, '-')
    .replace(/[‘’]/g, "'")
    .toLowerCase()
    .replaceAll('ß', 'ss')
    // Turkish capitals of i and ı can't be told from those of other languages.
    .replaceAll('ı', 'i')
    .replace(/\s+/g, ' ')
    .trim()

const NO_BLANKS =
  '\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Thai}\\p{Script=Lao}\\p{Script=Khmer}\\p{Script=Myanmar}'
const WITHOUT_BLANKS = new RegExp(`[${NO_BLANKS}]`, 'u')
export const isWithoutBlanks = (text: string): boolean => WITHOUT_BLANKS.test(text)

/**
 * Scripts in which a word can begin anywhere. These also include Arabic and Hebrew, which join "and", "the" and "for"
 * with the next word.
 */
const BEGINS_ANYWHERE = new RegExp(`[${NO_BLANKS}\\p{Script=Arabic}\\p{Script=Hebrew}]`, 'u')

const segmenter = new Intl.Segmenter(undefined, { granularity: 'word' })

/** Finds words that say something. Single letters don't, nor do the particles of Japanese. */
const SAYS_SOMETHING = /^(?!\p{Script=Hiragana}{1,2}$).*(?:\p{Script=Han}|[\p{L}\p{N}]\p{M}*[\p{L}\p{N}])/u

/** The words of a folded text that say something, also in scripts without blanks. */
export const wordsOf = (text: string): string[] =>
  (text.match(/[\p{L}\p{M}\p{N}]+/gu) ?? [])
    .flatMap(word =>
      isWithoutBlanks(word) ? Array.from(segmenter.segment(word), ({ segment }) => segment) : word,
    )
    .filter(word => SAYS_SOMETHING.test(word))

/** Whether a word says what a text is about. Short ones don't, except for those in signs that stand for whole words. */
export const isTelling = (word: string): boolean =>
  word.length >= 4 || /[\p{Script=Han}\p{Script=Katakana}]{2}/u.test(word)

/** What people say to make somebody stop, folded. */
const STOPS = 'stopp?|hor auf|arretez?|basta|стоп|ストップ|止めて|やめて|停|停止'
/** These mean the same if they are said alone. They also begin requests: "Wait until Ann has answered". */
const WAITS =
  'halt|warte|aufhoren|moment|wait|hold on|attends|aspetta|alto|para|espera|dur|подожди|रुको|توقف|待って|等等'
const CALLS = new RegExp(`^(?:(?:${STOPS}|${WAITS})(?![\\p{L}\\p{M}])[^\\p{L}]*)+$`, 'u')
const BEGINS_WITH_STOP = new RegExp(`^(?:${STOPS})(?!-?[\\p{L}\\p{M}])`, 'u')
const BESIDE = /(?<!\p{L})(?:hey|kaelo|please|bitte|okay|ok|no|nein|non)(?!\p{L})/gu

/** A text, folded, without what people say beside a call or an order. */
export const withoutBeside = (text: string): string =>
  fold(text)
    .replace(BESIDE, '')
    .replace(/^[^\p{L}]+/u, '')

/** Whether a text says "Stop!" and nothing else. */
export const isOnlyStop = (text: string): boolean => CALLS.test(withoutBeside(text))

/**
 * Whether a text begins with "Stop". "Stop it" and "Stop the printer" can't be told apart, but who says either wants
 * something to end now, and nothing else to come first.
 */
export const asksToStop = (text: string): boolean =>
  isOnlyStop(text) || BEGINS_WITH_STOP.test(withoutBeside(text))

/** Whether a folded text contains these words, and not only as a part of others. */
export const isMentioned = (words: string, text: string): boolean => placeOfWords(words, text) >= 0

/**
 * Where a folded text contains these words, and not only as a part of others; -1 if it doesn't. In scripts other than
 * Latin, a word may also have an ending: रामलाई is "to राम".
 */
export function placeOfWords(words: string, text: string): number {
  if (!words) return -1
  const isLetter = (sign = '') => /[\p{L}\p{M}\p{N}]/u.test(sign) && !BEGINS_ANYWHERE.test(sign)
  const isLatin = (sign = '') => /[\p{Script=Latin}\p{N}]/u.test(sign)
  for (let at = text.indexOf(words); at >= 0; at = text.indexOf(words, at + 1)) {
    const [before, after] = [text[at - 1], text[at + words.length]]
    const isPartOfWord =
      (isLetter(words[0]) && isLetter(before)) ||
      (isLatin(words.at(-1)) && isLatin(after)) ||
      /^\p{M}/u.test(after ?? '')
    if (!isPartOfWord) return at
  }
  return -1
}

/** Whether a message asks something. An address can have such a sign, too. */
export const isQuestion = (text: string): boolean => /\?(?!\w)|[？؟]/.test(text)
