const FAULTS = [TypeError, RangeError, ReferenceError, SyntaxError]

/**
 * What a user reads of a failure. Errors that the system raises are sentences already; the runtime's own are not,
 * so their text goes to the log.
 */
export function forUser(error: unknown, where: string): string {
  if (FAULTS.some(Fault => error instanceof Fault) || isFromSystem(error)) {
    console.error(`[IPC] ${where}:`, error)
    return `DuvevOV could not do this (${where}). The application log says why.`
  }
  return error instanceof Error ? error.message : String(error)
}

/** The database and the operating system mark their errors with a code. */
const isFromSystem = (error: unknown) => error instanceof Error && 'code' in error
