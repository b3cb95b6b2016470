/** A text in a document or a slide, with the number by which its place is known there. */
interface Piece {
  readonly at: number
  readonly text: string
}

/** The texts in a file of Google's editors, or in a part of it, also those in tables. */
export function piecesIn(part: unknown): readonly Piece[] {
  if (typeof part !== 'object' || part === null) return []
  if (!('textRun' in part)) return Object.values(part).flatMap(piecesIn)
  const { startIndex = 0, textRun } = part as {
    readonly startIndex?: number
    readonly textRun?: { readonly content?: string }
  }
  return [{ at: startIndex, text: textRun?.content ?? '' }]
}

export interface Place {
  readonly startIndex: number
  readonly endIndex: number
}

export const textOf = (pieces: readonly Piece[]): string => pieces.map(({ text }) => text).join('')

export const textBetween = (pieces: readonly Piece[], from: number, to: number): string =>
  pieces.map(({ at, text }) => text.slice(Math.max(0, from - at), Math.max(0, to - at))).join('')

/** Where a passage stands, once for each time that it does. */
export function placesOf(passage: string, pieces: readonly Piece[]): readonly Place[] {
  const text = textOf(pieces)
  /** Pictures and the borders of tables have places of their own, but no text. */
  const numbers = pieces.flatMap(({ at, text }) =>
    Array.from({ length: text.length }, (_, letter) => at + letter),
  )
  const places: Place[] = []
  for (let from = text.indexOf(passage); passage && from >= 0; from = text.indexOf(passage, from + 1)) {
    places.push({ startIndex: numbers[from] ?? 0, endIndex: (numbers[from + passage.length - 1] ?? 0) + 1 })
  }
  return places
}

/**
 * A passage with the blank or line break behind it, if another one stands before it: one of the two would be left over. The
 * last line break of a document or of a table's cell, or the one before a table, stays: Google doesn't let it be deleted.
 */
export function withGap(place: Place, pieces: readonly Piece[]): Place {
  const { startIndex, endIndex } = place
  const before = textBetween(pieces, startIndex - 1, startIndex)
  const after = textBetween(pieces, endIndex, endIndex + 1)
  const isLast = textBetween(pieces, endIndex + 1, endIndex + 2) === ''
  const isDouble = after === ' ' ? /^\s?$/.test(before) : after === '\n' && /^\n?$/.test(before)
  return isDouble && !isLast ? { startIndex, endIndex: endIndex + 1 } : place
}
