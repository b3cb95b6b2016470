import { type Dirent, readdirSync, realpathSync, type Stats, statSync } from 'node:fs'
import { join } from 'node:path'
import { ExplainedError } from '../errors/index.ts'

export interface TreeFile {
  /** Relative to the folder, with "/" on every system. */
  readonly path: string
  readonly size: number
  readonly mtimeMs: number
}

export const DATABASE_FILE = 'workspace/duvevov.db'

/** What `src/main/keeping/arrival` keeps in a workspace's root. */
export const ARRIVAL = '.arrival'

/** The file in there that says where the workspace went, if it has moved away. */
export const LEFT = 'left.json'

/** The file in a copy that tells how each file was when it was copied. By it, what has changed since is found. */
export const COPIED = 'copied.json'

/**
 * What no backup and no copy of a workspace holds, with all that is inside: what belongs to the running process or to
 * this computer.
 */
export const OWN_TO_PLACE: readonly string[] = [`${DATABASE_FILE}-shm`, `${DATABASE_FILE}-wal`, ARRIVAL]

/**
 * All files in a folder and in the folders inside it. Links are followed, since what agents have written may lie on
 * another drive. `leftOut` are paths relative to the folder.
 */
export function listFiles(folder: string, leftOut: readonly string[] = []): TreeFile[] {
  const files: TreeFile[] = []
  walk(folder, '', [])
  return files

  function walk(at: string, below: string, around: readonly string[]): void {
    const real = realpathSync(at)
    // A link that leads to a folder around it would be followed for ever.
    if (around.includes(real)) return
    for (const entry of readdirSync(at, { withFileTypes: true })) {
      const path = below + entry.name
      if (leftOut.includes(path)) continue
      const found = look(entry, join(at, entry.name))
      if (!found && entry.name.includes('\uFFFD')) throw unreadableName(join(at, entry.name))
      if (found?.isDirectory()) walk(join(at, entry.name), `${path}/`, [...around, real])
      else if (found?.isFile()) files.push({ path, size: found.size, mtimeMs: found.mtimeMs })
    }
  }
}

/** On Linux, a name can hold bytes that are no text. The sign that stands for them then finds no file. */
const unreadableName = (path: string) =>
  new ExplainedError(
    `The name of ${path} has a letter that DuvevOV can’t read (�), so it can’t be copied. Give it another name, then try again.`,
  )

/** Undefined for files that are gone meanwhile or not complete yet, and for links that lead nowhere. */
const look = (entry: Dirent, path: string): Stats | undefined =>
  isDraft(entry) ? undefined : statSync(path, { throwIfNoEntry: false })

/** What a file is written as before it takes its name. */
const isDraft = ({ name }: Dirent) => /^\.[\da-f-]{36}\.new$/.test(name)

/** How many bytes a folder holds. */
export const measure = (folder: string): number => totalSize(listFiles(folder))

export const totalSize = (files: readonly TreeFile[]): number =>
  files.reduce((total, { size }) => total + size, 0)
