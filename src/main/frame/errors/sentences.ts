import { withoutSecrets } from './secrets.ts'

const DISK_FULL = 'The disk is full. Make room on it and try again.'
const NO_ACCESS =
  'DuvevOV has no access to this file or folder. Change its permissions or choose another one.'

const NO_FILE =
  'DuvevOV can’t reach this file or folder. Make sure that it is there and its drive connected, then try again.'

const HELD = 'Another program has this file open. Close it, then try again.'

const LONG_NAME = 'This name is too long for a file or folder. Choose a shorter one.'

/** The system's refusals that its user can do something about, by their codes. */
const REFUSALS: Readonly<Record<string, string>> = {
  ENOSPC: DISK_FULL,
  EDQUOT: DISK_FULL,
  EACCES: NO_ACCESS,
  EPERM: NO_ACCESS,
  EROFS: NO_ACCESS,
  EIO: NO_FILE,
  ENODEV: NO_FILE,
  ENOENT: NO_FILE,
  ENAMETOOLONG: LONG_NAME,
}

/** Whether another program has a file open. Windows often refuses to rename or remove it as if that were forbidden. */
export function isFileHeld(error: unknown): boolean {
  const { code, syscall = '' } = (error ?? {}) as NodeJS.ErrnoException
  if (code !== 'EPERM' || process.platform !== 'win32') return code === 'EBUSY'
  return ['rename', 'unlink', 'rmdir', 'rm'].includes(syscall)
}

/**
 * A failure written for those who read it: the user, or the model that acts for them. Of every other error they read
 * only that something failed. With a sentence of its own, the message is for the log.
 */
export class ExplainedError extends Error {
  readonly sentence: string
  /** One line for the log in place of a trace, if that says more. */
  readonly line: string | undefined

  constructor(message: string, sentence = message, options?: ErrorOptions) {
    super(withoutSecrets(message), options)
    this.sentence = withoutSecrets(sentence)
  }
}

/** What a user reads of a failure, which goes to the log as it is. `where` is a channel, or what was to be done. */
export function forUser(error: unknown, where: string): string {
  console.error(`[Failed] ${where}:`, error)
  if (error instanceof ExplainedError) return error.sentence
  if (isFileHeld(error)) return HELD
  const { code, syscall } = (error ?? {}) as NodeJS.ErrnoException
  // The system means a missing program here, not a missing file.
  const refusal = syscall?.startsWith('spawn') ? undefined : REFUSALS[String(code)]
  return refusal ?? `DuvevOV could not do this (${identifierInWords(where)}). The application log says why.`
}

/** The message of anything that was thrown, for the log. A user reads what `forUser` makes of it. */
export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error))

const SHORT: Readonly<Record<string, string>> = {
  cu: 'computer use',
  wsreg: 'workspaces',
  ai: 'AI',
  hr: 'HR',
}

/** The name of a channel or field: "agentFile:adminRead" is "agent file: admin read". */
export const identifierInWords = (where: string): string =>
  where
    .replace(/^\w+(?=:)/, subject => SHORT[subject] ?? subject)
    .replace(/([a-z])([A-Z])/g, (_both, end: string, start: string) => `${end} ${start.toLowerCase()}`)
    .replaceAll(':', ': ')
