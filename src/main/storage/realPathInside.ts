import { realpathSync } from 'node:fs'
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

/** Links are followed as far as the path exists. */
export function realPath(path: string): string {
  try {
    return realpathSync.native(path)
  } catch {
    const parent = dirname(path)
    return parent === path ? path : join(realPath(parent), basename(path))
  }
}
