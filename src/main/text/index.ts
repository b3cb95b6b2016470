export { fold, isMentioned, isTelling, isWithoutBlanks, wordsOf } from '../../contract/words.ts'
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

/** The first so many characters; never half an emoji, which vendors refuse, nor a letter without its marks. */
export function firstPart(text: string, length: number): string {
  const part = text.slice(0, length).replace(/[\uD800-\uDBFF]$/, '')
  return /^\p{M}/u.test(text.slice(part.length, part.length + 2))
    ? part.replace(/\P{M}\p{M}{0,9}$/u, '')
    : part
}

/** The same on one line. */
export const firstWords = (text: string, length: number): string =>
  firstPart(text.replace(/\s+/g, ' ').trim(), length)

/** At most this many characters, the last of them an ellipsis where something was cut. */
export const clip = (text: string, length: number): string =>
  text.length <= length ? text : `${firstPart(text, length - 1)}…`

/** The same on one line, as a title or a label has room. */
export const clipLine = (text: string, length: number): string => clip(firstWords(text, length + 1), length)

/** A time as this computer's clock shows it: "2026-03-04 09:05". */
export function localMinute(time: Date): string {
  const pad = (part: number) => String(part).padStart(2, '0')
  const day = [time.getFullYear(), pad(time.getMonth() + 1), pad(time.getDate())].join('-')
  return `${day} ${pad(time.getHours())}:${pad(time.getMinutes())}`
}
