/*
 * Appends events to one log file per local day, and lists and reads those files. The name
 * session-YYYY-MM-DD.log links the two sides: sessionLog writes it, sessionFiles selects by it and
 * listSessionLogs cuts the date out of it.
 */
import { appendFileSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { SessionLogEntry } from '../../../contract/index.ts'
import { ExplainedError, withoutSecrets } from '../errors/index.ts'
import { oneLine } from './lineEnds.ts'
import { LOGS_DIR } from './log.ts'
import { realPathInside } from './realPathInside.ts'
import { makeFolder } from './root.ts'

/** Never throws: a log that can't be written costs the line and nothing else. */
export function sessionLog(event: string, details: Readonly<Record<string, unknown>> = {}): void {
  // Taken once, so that a line written around midnight has its time and its file from the same
  // day.
  const now = new Date()
  const pairs = Object.entries(details).map(([key, value]) => `${key}=${oneLine(value)}`)
  // filter(Boolean) drops the empty part when there are no details, so no separator trails the
  // event. Secrets are removed from the joined line, before anything reaches the disk.
  const text = withoutSecrets([event, pairs.join(' ')].filter(Boolean).join(' | '))
  try {
    makeFolder(LOGS_DIR)
    appendFileSync(
      join(LOGS_DIR, `session-${localDate(now)}.log`),
      `[${now.toLocaleTimeString('en-GB')}] ${text}\n`,
    )
  } catch {}
}

/** Newest first. */
export function listSessionLogs(): SessionLogEntry[] {
  return sessionFiles()
    .map(filename => {
      const filePath = join(LOGS_DIR, filename)
      // Dates of this form sort correctly as plain text.
      const date = filename.slice('session-'.length, -'.log'.length)
      return { filename, filePath, date, sizeBytes: statSync(filePath).size }
    })
    .sort((a, b) => (a.date < b.date ? 1 : -1))
}

export function readSessionLog(filePath: string): string {
  // The path comes from the caller, so it is resolved and must lie inside the log folder. A folder
  // there is refused too.
  const file = realPathInside(LOGS_DIR, filePath)
  if (!file || !statSync(file).isFile()) throw new ExplainedError('Log file not found')
  return readFileSync(file, 'utf8')
}

function sessionFiles(): string[] {
  try {
    return readdirSync(LOGS_DIR, { withFileTypes: true })
      .filter(entry => entry.isFile() && entry.name.startsWith('session-') && entry.name.endsWith('.log'))
      .map(entry => entry.name)
  } catch (error) {
    // Before the first line is logged the folder may not exist, which counts as no logs. Other
    // errors go to the caller.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return []
    throw error
  }
}

/**
 * Uses local time, as toISOString would give the UTC day. getMonth counts from 0, and the padding
 * keeps the names sortable: 5 March becomes 03-05.
 */
function localDate(time: Date): string {
  const twoDigits = (n: number) => String(n).padStart(2, '0')
  return `${time.getFullYear()}-${twoDigits(time.getMonth() + 1)}-${twoDigits(time.getDate())}`
}
