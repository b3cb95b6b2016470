/** Accents, and the points of Hebrew and Arabic. Other scripts write vowels and consonants so: राम isn't रीमा. */
const ACCENTS = /[\u0300-\u036f\u0590-\u06ff](?<=\p{M})/gu

/**
 * Text as it is compared, in any alphabet: who repeats a word writes its capitals, accents, hyphens, apostrophes and
 * blanks in their own way.
 */
export const fold = (text: string): string =>
  text
    .normalize('NFKD')
    .replace(ACCENTS, '')
    // Without this, か is found in が.
    .normalize('NFC')
    .replace(/[\u2010-\u2015]/g, '-')
    .replace(/[‘’]/g, "'")
    .toLowerCase()
    .replaceAll('ß', 'ss')
    .replace(/\s+/g, ' ')
    .trim()

const NO_BLANKS =
  '\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Thai}\\p{Script=Lao}\\p{Script=Khmer}\\p{Script=Myanmar}'
const WITHOUT_BLANKS = new RegExp(`[${NO_BLANKS}]`, 'u')
export const isWithoutBlanks = (text: string): boolean => WITHOUT_BLANKS.test(text)

/** Also Arabic and Hebrew, which write "and", "the" and "for" together with what follows. */
const BEGINS_ANYWHERE = new RegExp(`[${NO_BLANKS}\\p{Script=Arabic}\\p{Script=Hebrew}]`, 'u')

const segmenter = new Intl.Segmenter(undefined, { granularity: 'word' })

/** Single letters and the particles of Japanese stand in any text. */
const SAYS_SOMETHING = /^(?!\p{Script=Hiragana}{1,2}$).*(?:\p{Script=Han}|[\p{L}\p{N}]\p{M}*[\p{L}\p{N}])/u

/** The words of a folded text that say something, whether its script has blanks between them or not. */
export const wordsOf = (text: string): string[] =>
  (text.match(/[\p{L}\p{M}\p{N}]+/gu) ?? [])
    .flatMap(word =>
      isWithoutBlanks(word) ? Array.from(segmenter.segment(word), ({ segment }) => segment) : word,
    )
    .filter(word => SAYS_SOMETHING.test(word))

/** Whether a word says what a text is about. Short ones stand in any text, but not those of whole-word signs. */
export const isTelling = (word: string): boolean =>
  word.length >= 4 || /[\p{Script=Han}\p{Script=Katakana}]{2}/u.test(word)

/** What people call out to whoever should be silent or leave off, folded. */
const STOPS =
  'stopp?|halt|warte|moment|hor auf|wait|hold on|arretez?|attends|basta|aspetta|alto|para|espera|стоп|подожди|ストップ|止めて|やめて|待って|停|停止|等等'
const CALLS = new RegExp(`^(?:(?:${STOPS})(?![\\p{L}\\p{M}])[^\\p{L}]*)+$`, 'u')
const BESIDE = /(?<!\p{L})(?:kaelo|please|bitte|okay|ok|no|nein|non)(?!\p{L})/gu

/** Whether this is all that is said: "Stop the printer" is a request. */
export const asksToStop = (text: string): boolean =>
  CALLS.test(
    fold(text)
      .replace(BESIDE, '')
      .replace(/^[^\p{L}]+/u, ''),
  )

/**
 * Whether a folded text has these words in it, not as a part of others. Where endings are written with other letters than
 * Latin ones, a word may have one: रामलाई is "to राम".
 */
export function isMentioned(words: string, text: string): boolean {
  if (!words) return false
  const isLetter = (sign = '') => /[\p{L}\p{M}\p{N}]/u.test(sign) && !BEGINS_ANYWHERE.test(sign)
  const isLatin = (sign = '') => /[\p{Script=Latin}\p{N}]/u.test(sign)
  for (let at = text.indexOf(words); at >= 0; at = text.indexOf(words, at + 1)) {
    const [before, after] = [text[at - 1], text[at + words.length]]
    const isPartOfWord =
      (isLetter(words[0]) && isLetter(before)) ||
      (isLatin(words.at(-1)) && isLatin(after)) ||
      /^\p{M}/u.test(after ?? '')
    if (!isPartOfWord) return true
  }
  return false
}
