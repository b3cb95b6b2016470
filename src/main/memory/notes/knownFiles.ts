import { existsSync, readdirSync, watch } from 'node:fs'
import { basename, join } from 'node:path'

export interface KnownFile<T> {
  readonly name: string
  readonly path: string
  readonly content: T
}

interface Options {
  readonly skipUnreadable?: boolean
}

/**
 * Lists the Markdown files of a folder with what `read` makes of each. A file is read again only after it has changed,
 * whoever changed it: people edit their notes in other programs.
 */
export function knownFiles<T>(read: (path: string) => T) {
  const folders = new Map<string, Map<string, KnownFile<T>>>()

  return (folder: string, { skipUnreadable = false }: Options = {}): readonly KnownFile<T>[] => {
    if (!existsSync(folder)) return []
    const known = folders.get(folder) ?? new Map<string, KnownFile<T>>()
    if (!folders.has(folder) && forgetChanged(folder, known, () => folders.delete(folder))) {
      folders.set(folder, known)
    }
    const names = readdirSync(folder).filter(name => name.endsWith('.md'))
    return names.flatMap(name => {
      try {
        const path = join(folder, name)
        const file = known.get(name) ?? { name, path, content: read(path) }
        known.set(name, file)
        return file
      } catch (error) {
        if (skipUnreadable) return []
        throw error
      }
    })
  }
}

/** False when the system can't tell about changes; nothing may be kept then. `end` is called when it stops telling. */
function forgetChanged(folder: string, known: Map<string, unknown>, end: () => void): boolean {
  try {
    const watcher = watch(folder, { persistent: false }, (_event, name) => {
      if (name === null || name === basename(folder)) watcher.close()
      else known.delete(name)
    })
    watcher.on('error', () => watcher.close()).on('close', end)
    return true
  } catch (error) {
    console.warn(`[Memory] The notes in ${folder} are read anew for each search:`, error)
    return false
  }
}
