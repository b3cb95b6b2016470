import { mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, vi } from 'vitest'

const homes: string[] = []
emptyHome()
afterAll(() => {
  for (const home of homes) rmSync(home, { recursive: true, force: true })
})

/** A new home folder for every module that loads from now on. */
export function emptyHome(): string {
  const home = mkdtempSync(join(realpathSync(tmpdir()), 'duvevov-'))
  homes.push(home)
  process.env.HOME = home
  process.env.USERPROFILE = home
  if (homedir() !== home) throw new Error('Tests of stores need processes, not threads: vitest pool "forks"')
  return home
}

/** Loads the storage as a new start of the application does. */
export function startStorage(): Promise<typeof import('./index.ts')> {
  vi.resetModules()
  return import('./index.ts')
}
