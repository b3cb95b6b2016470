/** A text in a document or a slide, with the number by which its place is known there. */
interface Piece {
  readonly at: number
  readonly text: string
  /** Only of what was put in with “@”: however long its name is, it has a single place. */
  readonly isChip?: boolean
}

/** As far as it matters here, a part of a file as Google gives it. */
interface Element {
  readonly startIndex?: number
  readonly textRun?: { readonly content?: string } & Suggested
  readonly person?: {
    readonly personProperties?: { readonly name?: string; readonly email?: string }
  } & Suggested
  readonly dateElement?: {
    readonly dateElementProperties?: { readonly displayText?: string; readonly timestamp?: string }
  } & Suggested
  readonly richLink?: {
    readonly richLinkProperties?: { readonly title?: string; readonly uri?: string }
  } & Suggested
}

interface Suggested {
  readonly suggestedInsertionIds?: readonly string[]
}

/** The texts in a file of Google's editors, or in a part of it, also those in tables. What is only suggested isn't there yet. */
export function piecesIn(part: unknown): readonly Piece[] {
  if (typeof part !== 'object' || part === null) return []
  const { startIndex: at = 0, textRun, person, dateElement, richLink } = part as Element
  const found = textRun ?? person ?? dateElement ?? richLink
  if (!found) return Object.values(part).flatMap(piecesIn)
  if (found.suggestedInsertionIds?.length) return []
  if (textRun) return [{ at, text: textRun.content ?? '' }]
  const { name, email } = person?.personProperties ?? {}
  const { displayText, timestamp } = dateElement?.dateElementProperties ?? {}
  const { title, uri } = richLink?.richLinkProperties ?? {}
  const text = name ?? email ?? displayText ?? timestamp?.slice(0, 10) ?? title ?? uri ?? ''
  return [{ at, text, isChip: true }]
}

export interface Place {
  readonly startIndex: number
  readonly endIndex: number
}

export const textOfPieces = (pieces: readonly Piece[]): string => pieces.map(({ text }) => text).join('')

export const textBetween = (pieces: readonly Piece[], from: number, to: number): string =>
  pieces
    .map(({ at, text, isChip }) =>
      isChip ? (from <= at && at < to ? text : '') : text.slice(Math.max(0, from - at), Math.max(0, to - at)),
    )
    .join('')

/** Where a passage stands, once for each time that it does. */
export function placesOf(passage: string, pieces: readonly Piece[]): readonly Place[] {
  const text = textOfPieces(pieces)
  /** Pictures and the borders of tables have places of their own, but no text. */
  const letters = pieces.flatMap(({ at, text, isChip = false }) =>
    Array.from({ length: text.length }, (_, letter) => ({
      at: isChip ? at : at + letter,
      isFirst: !isChip || letter === 0,
      isLast: !isChip || letter === text.length - 1,
    })),
  )
  const places: Place[] = []
  for (let from = text.indexOf(passage); passage && from >= 0; from = text.indexOf(passage, from + 1)) {
    const [first, last] = [letters[from], letters[from + passage.length - 1]]
    // A part of somebody's name can't be changed without the rest.
    if (first?.isFirst && last?.isLast) places.push({ startIndex: first.at, endIndex: last.at + 1 })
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
