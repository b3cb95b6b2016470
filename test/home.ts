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

/** Creates a new home folder. The application stores everything inside it. */
export function emptyHome() {
  const path = mkdtempSync(join(realpathSync(tmpdir()), 'duvevov-'))
  const inside = (name: string) => join(path, name)
  return {
    path,
    inside,
    /** Variables that make a program use this folder as the user's home. */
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
    /** The application's log; empty if there is none yet. */
    log(): string {
      try {
        return readFileSync(inside('DuvevOV/workspace/logs/app.log'), 'utf8')
      } catch {
        return ''
      }
    },
    /** Reads from the application's database while that is running. */
    query(sql: string, ...values: SQLInputValue[]): Record<string, unknown>[] {
      const database = new DatabaseSync(inside('DuvevOV/workspace/duvevov.db'), { readOnly: true })
      try {
        return database.prepare(sql).all(...values)
      } finally {
        database.close()
      }
    },
    /** All files and folders, so that a test can see what was added and removed. */
    listing: (folder = '') => readdirSync(inside(folder), { recursive: true, encoding: 'utf8' }).toSorted(),
    remove: () => rmSync(path, { recursive: true, force: true, maxRetries: 10 }),
  }
}
