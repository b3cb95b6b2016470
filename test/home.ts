import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { DatabaseSync, type SQLInputValue } from 'node:sqlite'

export type Home = ReturnType<typeof emptyHome>

/** A new home folder, in which the application keeps everything that it keeps. */
export function emptyHome() {
  const path = mkdtempSync(join(realpathSync(tmpdir()), 'duvevov-'))
  const inside = (name: string) => join(path, name)
  return {
    path,
    inside,
    /** What makes a program take this for the user's home. */
    environment: {
      HOME: path,
      USERPROFILE: path,
      APPDATA: inside('AppData'),
      XDG_CONFIG_HOME: inside('.config'),
      XDG_CACHE_HOME: inside('.cache'),
    },
    write(name: string, content: string): void {
      mkdirSync(dirname(inside(name)), { recursive: true })
      writeFileSync(inside(name), content)
    },
    /** The application log; empty as long as there is none. */
    log(): string {
      try {
        return readFileSync(inside('DuvevOV/workspace/logs/app.log'), 'utf8')
      } catch {
        return ''
      }
    },
    /** Asks the database in which the application works. */
    query(sql: string, ...values: SQLInputValue[]): Record<string, unknown>[] {
      const database = new DatabaseSync(inside('DuvevOV/workspace/duvevov.db'), { readOnly: true })
      try {
        return database.prepare(sql).all(...values)
      } finally {
        database.close()
      }
    },
    /** Every file and folder, so that a test can tell what came and went. */
    listing: (folder = '') => readdirSync(inside(folder), { recursive: true, encoding: 'utf8' }).toSorted(),
    remove: () => rmSync(path, { recursive: true, force: true, maxRetries: 10 }),
  }
}
