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
 * A crash leaves the file's earlier content or the new one, never half of it. `check` runs last before the change and
 * prevents it by failing. Only the user may read a new file: keys are kept this way, too.
 */
export function replaceFile(path: string, content: string | Uint8Array, check?: () => void): void {
  const file = behindLinks(path)
  const { mode } = statSync(file, { throwIfNoEntry: false }) ?? {}
  // Its own protection wouldn't keep another file from taking its place.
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

/** Fails where there is a file already. On a full disk it leaves none, which would pass for a whole one. */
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
