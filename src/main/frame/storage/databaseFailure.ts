import { ExplainedError } from '../errors/index.ts'

type Fault = 'held' | 'protected' | 'lost' | 'damaged'

/** SQLite's codes. Higher bits, which are left out here, only tell where it happened. */
const FAULTS: Readonly<Record<number, Fault>> = {
  3: 'protected', // PERM
  5: 'held', // BUSY
  8: 'protected', // READONLY
  10: 'lost', // IOERR
  11: 'damaged', // CORRUPT
  14: 'lost', // CANTOPEN
  26: 'damaged', // NOTADB
}

/** No room in the database or its log (FULL), or for the file that goes with the log (IOERR_SHMSIZE). */
const FULL: readonly unknown[] = [13, 4874]

const SENTENCES: Readonly<Record<Fault, (path: string) => string>> = {
  held: path => `Another program holds DuvevOV’s database ${path}. Close that program, then try again.`,
  protected: path =>
    `DuvevOV may not write to its database ${path}. Change the permissions of this file and its folder, then start DuvevOV again.`,
  lost: path =>
    `DuvevOV can’t reach its database ${path}. Make sure that its drive is connected and not write-protected, and that you may open its folder, then start DuvevOV again.`,
  damaged: path =>
    `DuvevOV’s database ${path} is damaged. Start DuvevOV again: it offers to take the database from a backup.`,
}

/** A database that can't do its work, whatever it is asked. */
export class DatabaseFailure extends ExplainedError {
  readonly fault: Fault

  constructor(fault: Fault, path: string, cause: Error) {
    super(SENTENCES[fault](path), undefined, { cause })
    this.fault = fault
  }
}

/** The driver gives all errors one code. That the disk is full is said as the system says it. */
export function databaseError(error: Error & { errcode?: number }, path: string): Error {
  const { errcode = 0 } = error
  if (FULL.includes(errcode)) return Object.assign(error, { code: 'ENOSPC' })
  const fault = FAULTS[errcode & 0xff]
  return fault ? new DatabaseFailure(fault, path, error) : error
}
