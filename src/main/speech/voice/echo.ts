import { asksToStop, isOnlyStop } from '../../../contract/words.ts'
import { splitSentences } from '../../frame/text/index.ts'

/** A sentence with more words is an echo even if some of them were misheard. */
const FEW_WORDS = 4
/** Below this, it can also be a correction: "No, on the 5th of May." */
const LEAST_SCORE = 4
/** Nobody repeats so much by chance, however long the sentence is, and whatever else is in it. */
const SURE_SCORE = 6
const NEVER_ECHO = ['yes', 'no', 'okay', 'cancel', 'ja', 'nein', 'sí', 'si', 'oui', 'non']

/** Some scripts write no white space between words. */
const segmenter = new Intl.Segmenter(undefined, { granularity: 'word' })

interface Word {
  readonly word: string
  /** Where it stands in its text. */
  readonly at: number
  readonly end: number
}

/** What is heard can be written in another way than the chief has written it. */
const asHeard = (word: string) =>
  word.normalize('NFC').toLowerCase().replaceAll('’', "'").replace(/^ok$/, 'okay')

const placed = (text: string): Word[] =>
  [...segmenter.segment(text)].flatMap(({ segment, index: at, isWordLike }) =>
    isWordLike ? { word: asHeard(segment), at, end: at + segment.length } : [],
  )

const wordsOf = (text: string): string[] => placed(text).map(({ word }) => word)

/**
 * What the microphone has heard, without what mostly repeats the chief's own words. With `isOnlyEnd`, a few words are
 * only left out if they are its last ones.
 */
export function withoutEcho(heard: string, spoken: readonly string[], isOnlyEnd = false): string {
  const reply = spoken.flatMap(wordsOf)
  const ends = sentenceEnds(spoken)
  let left: readonly string[] = reply
  /** The chief says its last words once. */
  let isEndHeard = false
  const own = sentencesOf(heard, reply, ends).map(sentence => {
    const isShort = wordsOf(sentence).length <= FEW_WORDS
    // Once the chief has said everything, whoever repeats its words answers it.
    if (left.length === 0 || (isEndHeard && isShort)) return sentence
    const rest = isMereEcho(sentence, spoken.at(-1)) ? '' : withoutReply(sentence, left, isOnlyEnd)
    if (!rest) left = followingOn(sentence, left, ends)
    isEndHeard ||= !rest && isOnlyEnd && isShort
    return rest
  })
  return own.filter(Boolean).join(' ') || callAmong(heard, reply)
}

/** How many words the chief still has to say as each of its sentences ends. */
function sentenceEnds(spoken: readonly string[]): ReadonlySet<number> {
  const ends = new Set([0])
  let ahead = 0
  for (const sentence of spoken.flatMap(splitSentences).toReversed()) {
    ahead += wordsOf(sentence).length
    ends.add(ahead)
  }
  return ends
}

/** What was heard, sentence by sentence. A "Yes." or an "Okay?" that the chief itself has said stays with its other words. */
function sentencesOf(heard: string, reply: readonly string[], ends: ReadonlySet<number>): readonly string[] {
  const sentences: string[] = []
  for (const sentence of splitSentences(heard)) {
    const last = sentences.at(-1) ?? ''
    const [end, [next]] = [wordsOf(last).at(-1), wordsOf(sentence)]
    // Two of its questions can end alike. What the chief has said after the first is the user's answer after the second.
    const place = reply.lastIndexOf(end ?? '') + 1
    const isItsOwn = isAgreement(sentence)
      ? place > 0 && reply[place] === next && ends.has(reply.length - place)
      : isAgreement(last) && end && next && isWithin([end, next], reply)
    if (isItsOwn) sentences.splice(-1, 1, `${last} ${sentence}`)
    else sentences.push(sentence)
  }
  return sentences
}

const isAgreement = (text: string) => NEVER_ECHO.includes(wordsOf(text).join(' '))

/** To a mere "Yes." of the chief's, nobody answers the same. */
const isMereEcho = (heard: string, last = '') =>
  isAgreement(last) && !/[?？]$/.test(last) && wordsOf(heard).join(' ') === wordsOf(last).join(' ')

const isWithin = (words: readonly string[], reply: readonly string[]) =>
  ` ${reply.join(' ')} `.includes(` ${words.join(' ')} `)

/** What the chief says after an echo. It can end a reply with words that it has said already, so the first place counts. */
function followingOn(echo: string, reply: readonly string[], ends: ReadonlySet<number>): readonly string[] {
  const words = wordsOf(echo)
  const end = words.slice(-FEW_WORDS)
  const place = reply.findIndex((_word, at) => end.every((word, next) => word === reply[at + next]))
  if (place < 0) return reply
  const left = reply.slice(place + end.length)
  // A few words can be the user's, said while the chief goes on, unless they are a whole sentence of its own.
  const isWhole = ends.has(reply.length - place) && ends.has(left.length)
  return words.length > FEW_WORDS || isWhole ? left : reply
}

/** The "Stop!" that somebody has called, maybe into the chief's own words; undefined if it is something else. */
export function callIn(heard: string, spoken: readonly string[]): string | undefined {
  const text = withoutEcho(heard, spoken)
  return asksToStop(text) ? text : callAmong(heard, spoken.flatMap(wordsOf)) || undefined
}

/** The words that aren't the chief's, if they are a "Stop!"; else nothing. */
function callAmong(heard: string, reply: readonly string[]): string {
  const others = placed(heard).filter(({ word }) => !reply.includes(word))
  const call = others.map(({ at, end }) => heard.slice(at, end)).join(' ')
  return isOnlyStop(call) ? call : ''
}

/** Whether a few words are only a piece of the chief's, as the microphone has heard it. */
function isPiece(heard: string, reply: readonly string[], isOnlyEnd: boolean): boolean {
  const words = wordsOf(heard)
  if (words.length > FEW_WORDS || isOnlyStop(heard) || isAgreement(heard)) return false
  return isWithin(words, isOnlyEnd ? reply.slice(-words.length) : reply)
}

function withoutReply(sentence: string, reply: readonly string[], isOnlyEnd: boolean): string {
  const words = placed(sentence)
  if (words.length <= FEW_WORDS) return isPiece(sentence, reply, isOnlyEnd) ? '' : sentence
  const { from, to, score } = longestRepeated(words, reply)
  // A single strange word is only one that was misheard.
  const isOwn = (part: readonly Word[]) => part.filter(({ word }) => !reply.includes(word)).length > 1
  const [before, after] = [words.slice(0, from), words.slice(to)]
  const [beginsOwn, endsOwn] = [isOwn(before), isOwn(after)]
  const least =
    beginsOwn || endsOwn ? SURE_SCORE : Math.min(SURE_SCORE, Math.max(LEAST_SCORE, words.length / 2))
  // In the middle of a sentence it is a quotation.
  if (score < least || (beginsOwn && endsOwn)) return sentence
  // The next speaker may have begun without a pause.
  if (beginsOwn) return sentence.slice(0, before.at(-1)?.end)
  return endsOwn ? sentence.slice(after[0]?.at) : ''
}

interface Stretch {
  readonly from: number
  readonly to: number
  /** The words that are equal, less those that differ or are missing in between. */
  readonly score: number
}

const NOTHING: Stretch = { from: 0, to: 0, score: 0 }

/** The stretch of words that comes closest to a stretch of the reply. */
function longestRepeated(words: readonly Word[], reply: readonly string[]): Stretch {
  let best = NOTHING
  let last: readonly Stretch[] = []
  for (const [index, { word }] of words.entries()) {
    const row: Stretch[] = []
    for (const [place, spoken] of reply.entries()) {
      const before = last[place - 1] ?? NOTHING
      const start = before.score > 0 ? before.from : index
      const score = before.score + (word === spoken ? 1 : -1)
      const next = [last[place], row[place - 1]].reduce<Stretch>(
        (most, each) => (each && each.score - 1 > most.score ? { ...each, score: each.score - 1 } : most),
        { from: start, to: index + 1, score },
      )
      row.push(next.score > 0 ? next : NOTHING)
      if (next.score > best.score) best = next
    }
    last = row
  }
  return best
}
