import { HttpError } from '../../../frame/http/index.ts'
import {
  getSheetValues,
  listSheetNames,
  type Row,
  rangeOfSheet,
} from '../../../services/connections/index.ts'

export interface Sheet {
  readonly range: string
  readonly rows: readonly Row[]
  /** How many rows there are with those below the last entry. */
  readonly count: number
}

/**
 * The rows up to the last entry: those below it can have boxes to tick, and new entries come there. `known` is the range that was
 * read the last time. Where the user names none, it is the first sheet.
 */
export async function readSheet(token: string, id: string, named: string, known?: string): Promise<Sheet> {
  const { range, rows } = await readAll(token, id, named, known)
  return { range, rows: rows.slice(0, rows.findLastIndex(row => !isFree(row)) + 1), count: rows.length }
}

/** Whether nothing stands in a row but unticked boxes. */
export const isFree = (row: Row): boolean => row.every(cell => cell === '' || cell === 'FALSE')

async function readAll(
  token: string,
  id: string,
  named: string,
  known?: string,
): Promise<Omit<Sheet, 'count'>> {
  if (known) {
    try {
      return { range: known, rows: await getSheetValues(token, id, known) }
    } catch (error) {
      // The sheet may have been renamed, so its name is read again.
      if (!(error instanceof HttpError) || error.status !== 400) throw error
    }
  }
  const titles = await listSheetNames(token, id)
  const isTitle = titles.includes(named)
  const range =
    named && named !== 'Sheet1' && !isTitle ? named : rangeOfSheet(isTitle ? named : (titles[0] ?? ''))
  return { range, rows: await getSheetValues(token, id, range) }
}

/** What a sheet held at the last look. A row that somebody may still have been typing is kept as `{ typed }`. */
type Kept = Row | Begun

export interface Begun {
  readonly typed: Row
  /** How many looks have found it unfinished. */
  readonly looks: number
}

/** `typed` has the positions of the rows that aren't finished, and how many looks have found them so. */
export const rowsAsJson = (rows: readonly Row[], typed: ReadonlyMap<number, number>): string =>
  JSON.stringify(
    rows.map((row, at): Kept => {
      const looks = typed.get(at)
      return looks ? { typed: row, looks } : row
    }),
  )

interface Change {
  /** The positions of new rows: those that were inserted, or else the last ones. */
  readonly added: readonly number[]
  /** Where the rows stand now that weren't finished, and what they held. */
  readonly typed: ReadonlyMap<number, Begun>
}

/** What has been added to a sheet since it was kept. */
export function rowsAddedSince(rows: readonly Row[], kept: string): Change {
  const all: readonly Kept[] = JSON.parse(kept)
  // Older versions have kept the free rows below the last entry, too.
  const end = all.findLastIndex(row => !isFree('typed' in row ? row.typed : row)) + 1
  const before = all.slice(0, end)
  const last = before.map(row => ('typed' in row ? row.typed : row))
  const more = Math.max(rows.length - last.length, 0)
  const changed = last.findIndex((row, at) => !isSame(row, rows[at]))
  const isPutIn =
    changed >= 0 && last.slice(changed).every((row, at) => isSame(row, rows[changed + more + at]))
  const first = isPutIn ? changed : last.length
  const held = rows.map(row => JSON.stringify(row))
  const isUnknown = (row: Row = []) => row.length > 0 && !last.some(each => isSame(each, row))
  const placeNow = (begun: Row, place: number) => {
    // Where a row was empty, an older entry can stand by now.
    if (isFree(begun) ? isUnknown(rows[place]) : isBegun(begun, rows[place])) return place
    // If rows were taken out as well, it can only be found by what it held.
    const moved = held.indexOf(JSON.stringify(begun))
    // What was typed first may have been corrected since.
    return moved < 0 && isUnknown(rows[place]) ? place : moved
  }
  const typed = before.flatMap((row, at) => {
    if (!('typed' in row)) return []
    const now = placeNow(row.typed, at >= first ? at + more : at)
    return now < 0 ? [] : [[now, row] as const]
  })
  return { added: Array.from({ length: more }, (_, at) => first + at), typed: new Map(typed) }
}

const isSame = (row: Row | undefined, other: Row | undefined): boolean =>
  JSON.stringify(row) === JSON.stringify(other)

/**
 * Tells new entries from those that were only moved or ticked, such as when a list is sorted by its boxes: then the ticked ones
 * stand below all free rows. Further on in a row, a formula can come to something else each day.
 */
export function newRowTest(rows: readonly Row[], kept: string): (row: Row) => boolean {
  const before: readonly Kept[] = JSON.parse(kept)
  const last = before.map(row => ('typed' in row ? row.typed : row))
  const counts = [Infinity, 1].map(length => {
    const told = (row: Row) => wordsIn(row).slice(0, length).join('\n')
    return { told, earlier: Map.groupBy(last, told), now: Map.groupBy(rows, told) }
  })
  const isMore = (row: Row) =>
    counts.every(({ told, earlier, now }) => {
      const words = told(row)
      return (now.get(words)?.length ?? 0) > (earlier.get(words)?.length ?? 0)
    })
  return row => wordsIn(row).length > 0 && isMore(row)
}

const wordsIn = (row: Row) => row.filter(cell => !/^(TRUE|FALSE)?$/.test(String(cell)))

/** Whether a row can be what has become of one that was begun. */
const isBegun = (begun: Row, row: Row = []): boolean =>
  begun.some((cell, at) => cell !== '' && String(row[at] ?? '').startsWith(String(cell)))

/** Tells a row by its place and what it holds: the same words typed once more are another row. */
export const idOfRow = (spreadsheetId: string, at: number, row: Row): string =>
  `${spreadsheetId}:${at}:${JSON.stringify(row)}`

/** As `idOfRow`, whatever formulas further on in it come to: only its place and its first words count. */
export const idOfRowStart = (spreadsheetId: string, at: number, row: Row): string =>
  `${spreadsheetId}:${at}:${row.find(cell => cell !== '') ?? ''}`

const PLACE = /^(?:(.*)!)?\$?[A-Z]{0,3}\$?(\d*)(?::\$?[A-Z]{0,3}\$?(\d*))?$/

/** The rows of a range, counted from 1, and the sheet in which they are, as far as it names them. */
export function rowsOfRange(range: string) {
  const [isCells, sheet = '', from = '', to = from] = PLACE.exec(range) ?? []
  const title = isCells === undefined ? range : sheet
  return {
    title: title.replace(/^'|'$/g, '').replaceAll("''", "'"),
    from: Number(from) || 1,
    to: Number(to) || Infinity,
  }
}
