import { homedir } from 'node:os'
import { DatabaseSync } from 'node:sqlite'
import { afterAll, vi } from 'vitest'
import { emptyHome, type Home } from '../../../../test/home.ts'

/**
 * Windows can't delete a folder in which a database is open. On other systems it stays open, since something may still
 * be using it when the tests end.
 */
const isWindows = process.platform === 'win32'
/** All databases that the tests have opened: one with each start of the storage. */
const opened = new Set<DatabaseSync>()
const { exec } = DatabaseSync.prototype
DatabaseSync.prototype.exec = function (sql) {
  opened.add(this)
  return exec.call(this, sql)
}

const homes: Home[] = []
enterEmptyHome()
afterAll(() => {
  if (isWindows) for (const database of opened) if (database.isOpen) database.close()
  for (const home of homes) home.remove()
})

/** Makes a new folder the home of every module that loads from now on, and answers its path. */
export function enterEmptyHome(): string {
  const home = emptyHome()
  homes.push(home)
  Object.assign(process.env, home.environment)
  if (homedir() !== home.path) {
    throw new Error('Tests of stores need processes, not threads: vitest pool "forks"')
  }
  return home.path
}

/** Loads the storage as a new start of the application does. */
export function startStorage(): Promise<typeof import('./index.ts')> {
  vi.resetModules()
  return import('./index.ts')
}
