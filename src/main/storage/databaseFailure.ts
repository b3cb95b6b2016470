import { basename } from 'node:path'

/** A database that can't do its work, in a sentence for the user that says what helps. */
export class DatabaseFailure extends Error {
  /** By another program, which lets go of it sooner or later. */
  readonly isHeld: boolean

  constructor(sentence: string, isHeld: boolean, cause: Error) {
    super(sentence, { cause })
    this.isHeld = isHeld
  }
}

const logged = new Set<string>()

const HELD = 5

/** No room in the database or its log (SQLITE_FULL), or for the file that goes with the log (SQLITE_IOERR_SHMSIZE). */
const FULL: readonly unknown[] = [13, 4874]

/**
 * The driver gives all errors one code. That the disk is full is said as the system says it; the fault of a statement
 * stays as it is.
 */
export function databaseFailure(error: Error & { errcode?: number }, path: string): Error {
  const { errcode = 0 } = error
  if (FULL.includes(errcode)) return Object.assign(error, { code: 'ENOSPC' })
  // The higher bits only tell where it happened.
  const reason = errcode & 0xff
  const sentence = sentenceFor(reason, path)
  if (!sentence) return error
  // Once is enough: lists are read again and again.
  if (!logged.has(sentence)) console.error('[Storage]', sentence, error)
  logged.add(sentence)
  return new DatabaseFailure(sentence, reason === HELD, error)
}

function sentenceFor(reason: number, path: string): string | undefined {
  switch (reason) {
    case HELD:
      return `Another program holds DuvevOV’s database ${path}. Close that program, then try again.`
    case 3: // SQLITE_PERM
    case 8: // SQLITE_READONLY
      return `DuvevOV may not write to its database ${path}. Change the permissions of this file and its folder, then start DuvevOV again.`
    case 10: // SQLITE_IOERR
    case 14: // SQLITE_CANTOPEN
      return `DuvevOV can’t reach its database ${path}. Make sure that its drive is connected and that you may open its folder, then start DuvevOV again.`
    case 11: // SQLITE_CORRUPT
    case 26: // SQLITE_NOTADB
      // The newest changes of the damaged one, which lie beside it, would be mixed into the copy.
      return `DuvevOV’s database ${path} is damaged. With DuvevOV closed, put a copy from a backup in its place and delete ${basename(path)}-wal beside it if it is there. Then start DuvevOV again.`
  }
}
