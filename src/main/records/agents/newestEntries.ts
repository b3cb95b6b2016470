import { localMinute } from '../../frame/text/index.ts'

/** How much finished work a prompt tells of. Steps that run every day would otherwise fill it. */
const WORK_SHOWN = 10

/** An entry in an agent's file: fields below a date, or a line above its stamp. */
const ENTRY =
  /^(?:---\r?\nDate: .*(?:\r?\n[A-Z][\w ]*: .*)*|- .*\r?\n {2}_\(.*, \d{4}-\d\d-\d\d\)_)(?:\r?\n)*/gm
const DATE = /^Date: .*|\d{4}-\d\d-\d\d(?=\)_)/m
const WORK = /^Task: .*\r?\n(?:Project: .*\((.*)\)\r?\n)?Outcome: done/m

/** Which entries of a file go into a prompt. */
interface Wanted {
  /** How many bytes all entries together may take. */
  readonly room: number
  /** The project whose finished work is told. */
  readonly projectId?: string | null
}

/**
 * A file's text with its newest entries only, as many as fit. Entries that differ only in their date are told once. All
 * other text was written by the file's author, and isn't cut.
 */
export function withNewestEntries(text: string, { room, projectId = null }: Wanted): string {
  const shown = new Set<number>()
  const told = new Set<string>()
  let [left, work] = [room, WORK_SHOWN]
  for (const { 0: entry, index } of [...text.matchAll(ENTRY)].reverse()) {
    const done = WORK.exec(entry)
    const size = Buffer.byteLength(entry)
    const what = entry.replace(DATE, '').trim()
    if (size > left || told.has(what)) continue
    if (done && ((done[1] ?? null) !== projectId || work-- <= 0)) continue
    told.add(what)
    shown.add(index)
    left -= size
  }
  return text.replace(ENTRY, (entry, ...more) => (shown.has(more.at(-2)) ? withOwnTime(entry) : '')).trimEnd()
}

/**
 * An entry with its time by the user's clock, as models tell it. Files have that of Greenwich, where an evening's work in America
 * is tomorrow's.
 */
export const withOwnTime = (entry: string): string =>
  entry.replace(/^Date: (\d{4}-\S+Z)$/m, (date, written) => {
    const time = new Date(written)
    return Number.isNaN(time.getTime()) ? date : `Date: ${localMinute(time)}`
  })
