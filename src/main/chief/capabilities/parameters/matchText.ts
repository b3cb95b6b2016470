import { fold, isMentioned, wordsOf } from '../../../frame/text/index.ts'
import {
  ID_LIKE,
  idsFrom,
  isCount,
  type Named,
  offeredNames,
  quotedValue,
  type Resolution,
  severalIds,
  severalNames,
} from './match.ts'

/** A record that people know by what it says, not by a name. */
export interface Told extends Named {
  readonly name: string
  /** Further text of the record. */
  readonly text?: string
}

/** Users say "the text on lamps" of "A text on lamps". */
const ARTICLE = /^(?:the|an?|my|der|die|das|den|ein|eine|el|la|los|las|una?) (?=.)/

/**
 * Finds the one record that the value means: by its id, by the beginning of that, or by a part of what it says. When
 * none or several can be meant, the error offers the nearest with their ids.
 */
export function matchByText(value: string, rows: readonly Told[], kind: string): Resolution {
  const wanted = value.trim()
  const plain = withoutArticle(wanted)
  const known = rows.map(row => ({ row, name: withoutArticle(row.name), text: fold(row.text ?? '') }))
  const byId = (): Resolution | undefined => {
    const ids = idsFrom(
      wanted,
      rows.map(row => row.id),
    )
    const [first] = ids
    if (first === undefined) return undefined
    const isOne = ids.length === 1 || ids.includes(wanted)
    return isOne ? { id: ids.length === 1 ? first : wanted } : { error: severalIds(value, rows, kind) }
  }
  const byWords = (): Resolution | undefined => {
    for (const fits of plain ? (isCount(plain) ? AS_WORD : FITS) : []) {
      const fitting = known.filter(each => fits(each, plain)).map(({ row }) => row)
      if (fitting.length === 1) return { id: String(fitting[0]?.id) }
      if (fitting.length > 1) return { error: severalNames(value, fitting, kind) }
    }
    return undefined
  }
  const found = wanted.length < ID_LIKE ? (byWords() ?? byId()) : (byId() ?? byWords())
  if (found) return found
  const near = offeredNames(nearest(plain, known)) || '(none exist)'
  return {
    error: `No ${kind} with id '${quotedValue(value)}' exists, nor one with that text. The nearest: ${near}.`,
  }
}

const withoutArticle = (text: string) => fold(text).replace(ARTICLE, '')

interface Known {
  readonly row: Told
  readonly name: string
  readonly text: string
}

type Fits = (known: Known, wanted: string) => boolean

const isCalled: Fits = ({ name }, wanted) => name === wanted
// “Shop 7” isn't “Shop 70”.
const isInName: Fits = ({ name }, wanted) => isMentioned(wanted, name)
const isInText: Fits = ({ text }, wanted) => isMentioned(wanted, text)
const FITS = [
  isCalled,
  isInName,
  ({ name }, wanted) => name.includes(wanted),
  isInText,
  ({ text }, wanted) => text.includes(wanted),
] satisfies readonly Fits[]
const AS_WORD: readonly Fits[] = [isCalled, isInName, isInText]

/** The records that share most words and numbers with the value. */
function nearest(wanted: string, known: readonly Known[]): Told[] {
  const numbers = wanted.match(/\d+/g) ?? []
  const words = wordsOf(wanted)
  const shared = ({ name, text }: Known) =>
    words.filter(word => name.includes(word) || text.includes(word)).length +
    numbers.filter(number => isMentioned(number, name)).length
  return known
    .map(each => ({ row: each.row, score: shared(each) }))
    .toSorted((a, b) => b.score - a.score)
    .map(({ row }) => row)
}
