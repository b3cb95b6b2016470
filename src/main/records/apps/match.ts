import type { AppLibraryEntry } from '../../../contract/index.ts'
import { APP_LIBRARY } from './library.ts'

/** Names under which applications of the library are also installed, both sides normalised. */
const NAME_ALIASES: ReadonlyMap<string, string> = new Map([
  ['visual studio code', 'vs code'],
  ['affinity designer 2', 'affinity designer'],
  ['affinity publisher 2', 'affinity designer'],
  ['affinity photo 2', 'affinity designer'],
  ['blackmagic raw player', 'davinci resolve'],
])

export const normalise = (name: string): string =>
  name
    .toLowerCase()
    .replace(/[^a-z0-9 ]/g, '')
    .trim()

/**
 * Finds an application in the library by its exact identifier, alias or name. Its vendor's name isn't enough, since one
 * vendor makes many applications.
 */
export function findLibraryMatch(bundleId: string, appName: string): AppLibraryEntry | null {
  // Some carry the year of their version.
  const name = normalise(appName).replace(/ 20\d\d$/, '')
  const known = NAME_ALIASES.get(name) ?? name
  return (
    APP_LIBRARY.find(entry => entry.bundleId === bundleId) ??
    APP_LIBRARY.find(entry => normalise(entry.name) === known) ??
    null
  )
}

/**
 * Whether an application that the user has chosen can be this one of the library. Another edition is enough, such as
 * next year's or a beta.
 */
export function canBe(entry: AppLibraryEntry, bundleId: string, appName: string): boolean {
  const match = findLibraryMatch(bundleId, appName)
  if (match) return match === entry
  const own = normalise(entry.name)
  const names = [own, ...[...NAME_ALIASES.keys()].filter(alias => NAME_ALIASES.get(alias) === own)]
  return names.some(name => normalise(appName).startsWith(`${name} `))
}
