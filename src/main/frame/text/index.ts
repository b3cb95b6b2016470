export { fold, isMentioned, isTelling, isWithoutBlanks, wordsOf } from '../../../contract/words.ts'
export { type Part, splitAtCode } from './code.ts'
export {
  asOutsideText,
  besideEnvelopes,
  envelope,
  hasOutsideText,
  withEndMarker,
  withoutEnvelope,
} from './envelope.ts'
export { withoutHidden } from './hidden.ts'
export { occurrences, wordsIn, wordsWithin } from './search.ts'
export { SENTENCE_BREAK, splitSentences } from './sentences.ts'

/** A text's letters and digits alone, so that its layout makes no difference. */
export const lettersOf = (text: string) => text.toLowerCase().replace(/[^\p{L}\p{N}]+/gu, '')

/**
 * The beginning of a text. It is never cut inside an emoji, which vendors would refuse, nor between a letter and its
 * marks.
 */
export function firstPart(text: string, length: number): string {
  const part = text.slice(0, length).replace(/[\uD800-\uDBFF]$/, '')
  return /^\p{M}/u.test(text.slice(part.length, part.length + 2))
    ? part.replace(/\P{M}\p{M}{0,9}$/u, '')
    : part
}

/** As `firstPart`, but on one line. */
export const firstWords = (text: string, length: number): string =>
  firstPart(text.replace(/\s+/g, ' ').trim(), length)

/** A text with at most this many characters. If it was cut, the last one is an ellipsis. */
export const clip = (text: string, length: number): string =>
  text.length <= length ? text : `${firstPart(text, length - 1)}…`

/** As `clip`, but on one line, for titles and labels. */
export const clipLine = (text: string, length: number): string => clip(firstWords(text, length + 1), length)

/** A time as this computer's clock shows it: "2026-03-04 09:05". */
export function localMinute(time: Date): string {
  const pad = (part: number) => String(part).padStart(2, '0')
  const day = [time.getFullYear(), pad(time.getMonth() + 1), pad(time.getDate())].join('-')
  return `${day} ${pad(time.getHours())}:${pad(time.getMinutes())}`
}
