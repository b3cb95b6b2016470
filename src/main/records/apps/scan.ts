import { readdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'
import type { InstalledApp } from '../../../contract/index.ts'
import { getAppPref } from '../../frame/storage/index.ts'
import { readBundle } from './bundle.ts'
import { findLibraryMatch, normalise } from './match.ts'

const SCAN_DIRS: readonly string[] = [
  '/Applications',
  join(homedir(), 'Applications'),
  '/System/Applications',
  '/System/Applications/Utilities',
]

/** Where applications are looked for. The preference `app_scan_folders` replaces the list: one full path a line. */
const scanFolders = (): readonly string[] =>
  getAppPref('app_scan_folders')?.split('\n').filter(isAbsolute) ?? SCAN_DIRS

/** How many bundles are read at once. Each needs a run of a system tool. */
const AT_ONCE = 8

/**
 * The installed applications: first those of the library, then all others, both by name. One that lies in several
 * places is listed once.
 */
export async function scanInstalledApps(): Promise<InstalledApp[]> {
  const paths = new Set<string>()
  for (const folder of scanFolders()) await collectApps(folder, 0, paths)

  const found = new Map<string, InstalledApp>()
  const waiting = [...paths]
  while (waiting.length > 0) {
    for (const bundle of await Promise.all(waiting.splice(0, AT_ONCE).map(readBundle))) {
      const { name, bundleId } = bundle
      const key = bundleId || normalise(name) || name
      if (!found.has(key)) found.set(key, { ...bundle, libraryMatch: findLibraryMatch(bundleId, name) })
    }
  }
  return [...found.values()].sort(
    (a, b) => Number(!a.libraryMatch) - Number(!b.libraryMatch) || a.name.localeCompare(b.name),
  )
}

/**
 * Collects the applications in a folder and in the folders directly below it. Folders that can't be listed are left
 * out.
 */
async function collectApps(dir: string, depth: number, found: Set<string>): Promise<void> {
  for (const name of await readdir(dir).catch(() => [])) {
    const path = join(dir, name)
    if (name.endsWith('.app')) found.add(path)
    else if (depth === 0 && !name.startsWith('.')) await collectApps(path, 1, found)
  }
}
