import { realpathSync } from 'node:fs'
import { sep } from 'node:path'

/** The real path of what lies in a folder, or null: neither ".." nor a link leads out of it. */
export function realPathInside(folder: string, path: string): string | null {
  try {
    const found = realpathSync(path)
    return found.startsWith(realpathSync(folder) + sep) ? found : null
  } catch {
    return null
  }
}
