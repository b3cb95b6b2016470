import { realpathSync, statSync } from 'node:fs'
import { basename, dirname, join, sep } from 'node:path'

/** The real path of what lies in a folder, or null: neither ".." nor a link leads out of it. */
export function realPathInside(folder: string, path: string): string | null {
  try {
    const found = realpathSync(path)
    return found.startsWith(realpathSync(folder) + sep) ? found : null
  } catch {
    return null
  }
}

/** The path without links, as far as it exists. */
export function realPath(path: string): string {
  try {
    return realpathSync.native(path)
  } catch {
    const parent = dirname(path)
    return parent === path ? path : join(realPath(parent), basename(path))
  }
}

/** Also for the folder itself, by whatever path: links, letter case and ways of writing a letter don't count. */
export function isInside(path: string, folder: string): boolean {
  const wanted = identityOf(realPath(folder))
  for (let at = realPath(path); ; at = dirname(at)) {
    if (identityOf(at) === wanted) return true
    if (dirname(at) === at) return false
  }
}

/** The disk's number for a folder. What isn't there has none, nor has what lies on some drives of a network. */
function identityOf(path: string): string {
  const { dev, ino } = statSync(path, { bigint: true, throwIfNoEntry: false }) ?? {}
  return ino ? `${dev} ${ino}` : path.toLowerCase()
}
