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
}

/** `known` is the range that was read the last time. Where the user names none, it is the first sheet. */
export async function readSheet(token: string, id: string, named: string, known?: string): Promise<Sheet> {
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

/** The positions of new rows: those that were inserted, or else the last ones. */
export function newRows(rows: readonly Row[], last: readonly Row[]): number[] {
  const more = Math.max(rows.length - last.length, 0)
  const isSame = (row: Row | undefined, other: Row | undefined) =>
    JSON.stringify(row) === JSON.stringify(other)
  const changed = last.findIndex((row, at) => !isSame(row, rows[at]))
  const isPutIn =
    changed >= 0 && last.slice(changed).every((row, at) => isSame(row, rows[changed + more + at]))
  const first = isPutIn ? changed : last.length
  return Array.from({ length: more }, (_, at) => first + at)
}

/** Tells a row by its place and what it holds: the same words typed once more are another row. */
export const idOfRow = (spreadsheetId: string, at: number, row: Row): string =>
  `${spreadsheetId}:${at}:${JSON.stringify(row)}`

const PLACE = /^(?:(.*)!)?\$?[A-Z]{0,3}\$?(\d*)(?::\$?[A-Z]{0,3}\$?(\d*))?$/

/** The rows of a range, counted from 1, and the sheet in which they are, as far as it names them. */
export function placeOf(range: string) {
  const [isCells, sheet = '', from = '', to = from] = PLACE.exec(range) ?? []
  const title = isCells === undefined ? range : sheet
  return {
    title: title.replace(/^'|'$/g, '').replaceAll("''", "'"),
    from: Number(from) || 1,
    to: Number(to) || Infinity,
  }
}
