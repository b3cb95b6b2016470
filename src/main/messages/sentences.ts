const FAULTS = [TypeError, RangeError, ReferenceError, SyntaxError]

const DISK_FULL = 'The disk is full. Make room on it and try again.'
const NO_ACCESS =
  'DuvevOV has no access to this file or folder. Change its permissions or choose another one.'

/** The system's refusals that its user can do something about, by their codes. */
const REFUSALS: Readonly<Record<string, string>> = {
  ENOSPC: DISK_FULL,
  EDQUOT: DISK_FULL,
  EACCES: NO_ACCESS,
  EPERM: NO_ACCESS,
  EROFS: NO_ACCESS,
}

/** A failure whose message is for its callers and the log; a user reads the sentence. */
export class ExplainedError extends Error {
  readonly sentence: string

  constructor(message: string, sentence: string, options?: ErrorOptions) {
    super(message, options)
    this.sentence = sentence
  }
}

/**
 * What a user reads of a failure. Errors that the application raises are sentences already; those of the runtime, the
 * database and the operating system are not, so their text goes to the log.
 */
export function forUser(error: unknown, where: string): string {
  if (error instanceof ExplainedError) return error.sentence
  const code = codeOf(error)
  if (code === undefined && !FAULTS.some(Fault => error instanceof Fault)) {
    return messageOf(error)
  }
  console.error(`[IPC] ${where}:`, error)
  return REFUSALS[String(code)] ?? `DuvevOV could not do this (${where}). The application log says why.`
}

/** For the log, whatever was thrown. A user reads what `forUser` makes of it. */
export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error))

/** The database and the operating system mark their errors with a code. */
const codeOf = (error: unknown) => (error instanceof Error && 'code' in error ? error.code : undefined)
