import { randomUUID } from 'node:crypto'
import {
  accessSync,
  chmodSync,
  constants,
  lstatSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { isDiskFull } from './diskFull.ts'
import { patiently } from './patiently.ts'

/**
 * Replaces a file so that a crash leaves its earlier content or the new one, never half of it. `check` runs last before
 * that, and prevents it by failing. Only the user may read a new file, since keys are kept this way, too.
 */
export function replaceFile(path: string, content: string | Uint8Array, check?: () => void): void {
  const file = behindLinks(path)
  const { mode } = statSync(file, { throwIfNoEntry: false }) ?? {}
  // A protected file has to stay as it is. The system would allow to replace it, since that changes only its folder.
  if (mode !== undefined) accessSync(file, constants.W_OK)
  const draft = join(dirname(file), `.${randomUUID()}.new`)
  try {
    writeFileSync(draft, content, { mode: 0o600, flag: 'wx', flush: true })
    if (mode !== undefined) chmodSync(draft, mode)
    check?.()
    patiently(() => renameSync(draft, file))
  } finally {
    patiently(() => rmSync(draft, { force: true }))
  }
}

/**
 * Writes a new file, and fails if there is one already. If the disk gets full, the file is removed: half of it would
 * pass for a whole one.
 */
export function createFile(path: string, content: string): void {
  try {
    writeFileSync(path, content, { flag: 'wx', flush: true })
  } catch (error) {
    if (isDiskFull(error)) patiently(() => rmSync(path, { force: true }))
    throw error
  }
}

/** The file that a link leads to, also where it isn't there yet. */
function behindLinks(path: string): string {
  try {
    return realpathSync(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    const isLink = lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()
    return isLink ? behindLinks(resolve(dirname(path), readlinkSync(path))) : path
  }
}
