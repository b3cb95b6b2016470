import { fold, lettersOf } from '../../../frame/text/index.ts'
import { addressesIn } from '../../../services/links/index.ts'

/**
 * How many letters in a row have to be the same, so that it can't be an accident. Signs of some languages say more, so
 * fewer are enough.
 */
const PIECE = 30
const PIECE_OF_SIGNS = 12
const SIGNS = /[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}]/u
const pieceLength = (letters: string) => (SIGNS.test(letters) ? PIECE_OF_SIGNS : PIECE)

/**
 * The numbers in a text, without the signs that group their digits. Short ones are left out, since any text has them.
 */
const numbersIn = (text: string): string[] =>
  (text.match(/\p{N}(?:[\s.,/-]?\p{N})+/gu) ?? [])
    .map(number => number.replace(/\P{N}/gu, ''))
    .filter(({ length }) => length > 2)

const sitesAndMailsIn = (text: string): string[] => [
  ...addressesIn(text),
  ...(text.match(/[^\s<>@]+@[^\s<>@]+\p{L}/gu) ?? []).map(fold),
]

/**
 * Whether a text brings something along from strangers that isn't there already: an address, a number, or as many letters
 * in a row as are no accident.
 */
export function isTakenFrom(theirs: readonly string[], text: string, known: readonly string[]): boolean {
  const [own, foreign] = [known.join('\n'), theirs.join('\n')]
  const brings = (find: (text: string) => string[]) => {
    const found = find(text)
    if (found.length === 0) return false
    const [there, from] = [own, foreign].map(each => new Set(find(each)))
    return found.some(each => !there?.has(each) && from?.has(each))
  }
  return brings(numbersIn) || brings(sitesAndMailsIn) || bringsWords(foreign, text, own)
}

function bringsWords(theirs: string, text: string, known: string): boolean {
  const [foreign, letters, own] = [theirs, text, known].map(lettersOf) as [string, string, string]
  const length = pieceLength(letters)
  const pieces = new Set<string>()
  for (let at = 0; at + length <= letters.length; at++) pieces.add(letters.slice(at, at + length))
  for (let at = 0; pieces.size > 0 && at + length <= foreign.length; at++) {
    const piece = foreign.slice(at, at + length)
    if (pieces.has(piece) && !own.includes(piece)) return true
  }
  return false
}
