import { localMinute } from '../../frame/text/index.ts'

/** How much finished work a prompt tells of. Steps that run every day would otherwise fill it. */
const WORK_SHOWN = 10

/** An entry in an agent's file: fields below a date, or a line above its stamp. */
const ENTRY =
  /^(?:---\r?\nDate: .*(?:\r?\n[A-Z][\w ]*: .*)*|- .*\r?\n {2}_\(.*, \d{4}-\d\d-\d\d\)_)(?:\r?\n)*/gm
const DATE = /^Date: .*|\d{4}-\d\d-\d\d(?=\)_)/m
const WORK = /^Task: .*\r?\n(?:Project: .*\((.*)\)\r?\n)?Outcome: done/m

/** What was wrong, in a correction. Some have only a stand-in for it. */
const REASON = /^(?:Reason|Resolution): (?!\(|not yet resolved).+/m

/** Which entries of a file go into a prompt. */
interface Wanted {
  /** How many bytes all entries together may take. */
  readonly room: number
  /** How many bytes are left for the reasons of those that find no room. */
  readonly roomForReasons?: number
  /** The project whose finished work is told. */
  readonly projectId?: string | null
}

/**
 * A file's text with its newest entries only, as many as fit, and the reasons of older corrections. Entries that differ
 * only in their date are told once. All other text was written by the file's author, and isn't cut.
 */
export function withNewestEntries(
  text: string,
  { room, roomForReasons = 0, projectId = null }: Wanted,
): string {
  const shown = new Map<number, string>()
  const told = new Set<string>()
  let [left, leftForReasons, work] = [room, roomForReasons, WORK_SHOWN]
  for (const { 0: entry, index } of [...text.matchAll(ENTRY)].reverse()) {
    const done = WORK.exec(entry)
    const size = Buffer.byteLength(entry)
    const what = entry.replace(DATE, '').trim()
    if (told.has(what)) continue
    const reason = REASON.exec(entry)?.[0]
    if (size > left) {
      const length = Buffer.byteLength(`${reason}\n`)
      if (!reason || told.has(reason) || length > leftForReasons) continue
      told.add(reason)
      shown.set(index, `${reason}\n`)
      leftForReasons -= length
      continue
    }
    if (done && ((done[1] ?? null) !== projectId || work-- <= 0)) continue
    told.add(what)
    if (reason) told.add(reason)
    shown.set(index, withOwnTime(entry))
    left -= size
  }
  return text.replace(ENTRY, (_entry, ...more) => shown.get(more.at(-2)) ?? '').trimEnd()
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
