import { accessSync, constants, existsSync, mkdirSync, type RmOptions, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/**
 * Options for removing files on Windows. While a virus scanner reads a new file it can't be removed, and only a
 * recursive removal tries again.
 */
export const whenFree: RmOptions = { recursive: true, force: true, maxRetries: 5 }

/** How much space a browser needs at least to start. */
const enough = 2 ** 20

/** Why a folder can't be used, as a sentence for the person; undefined if it can. */
export function folderFault(folder: string): string | undefined {
  const probe = join(folder, `probe-${process.pid}`)
  try {
    // The nearest existing folder is checked first. If several are created at once, the error doesn't say that the disk
    // is read-only.
    accessSync(nearest(folder), constants.W_OK)
    mkdirSync(folder, { recursive: true })
    writeFileSync(probe, Buffer.alloc(enough))
    return undefined
  } catch (error) {
    const { code = '', message } = error as NodeJS.ErrnoException
    if (code === 'ENOSPC' || code === 'EDQUOT') {
      return `The disk with the folder ${folder} is full. Make room on it, then start again.`
    }
    const reason = code === 'EROFS' ? 'its disk is read-only' : message
    return `Nothing can be written to the folder ${folder} (${reason}). Make sure that you may write there, then start again.`
  } finally {
    rmSync(probe, whenFree)
  }
}

const nearest = (path: string): string => (existsSync(path) ? path : nearest(dirname(path)))
