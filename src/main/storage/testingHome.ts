import { homedir } from 'node:os'
import { afterAll, vi } from 'vitest'
import { emptyHome, type Home } from '../../../test/home.ts'

const homes: Home[] = []
enterEmptyHome()
afterAll(() => {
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
