import { execFile } from 'node:child_process'
import { listedName } from './permissions.ts'

const MOST_OUTPUT = 20_000_000

export interface ScriptLimits {
  readonly timeoutMs?: number
  readonly signal?: AbortSignal
}

export interface ScriptFailure {
  readonly ok: false
  /** The error's number on macOS, which is the same in every language. */
  readonly number?: number
  readonly isLate: boolean
  /** The first line of the error's text. */
  readonly said: string
}

export type ScriptResult = { readonly ok: true; readonly output: string } | ScriptFailure

/** Runs an AppleScript, with which macOS asks and steers other applications. */
export function runAppleScript(
  body: string,
  { timeoutMs = 3000, signal }: ScriptLimits = {},
): Promise<ScriptResult> {
  const options = { timeout: timeoutMs, killSignal: 'SIGKILL', maxBuffer: MOST_OUTPUT, signal } as const
  return new Promise(resolve => {
    execFile('osascript', ['-e', body], options, (error, output, said) => {
      if (!error) {
        resolve({ ok: true, output: output.replace(/\n$/, '') })
        return
      }
      const number = Number(/\((-?\d+)\)\s*$/.exec(said)?.[1]) || undefined
      const isLate = number === TIMED_OUT || (error.killed === true && !signal?.aborted)
      resolve({ ok: false, number, isLate, said: said.split('\n', 1)[0] || error.message })
    })
  })
}

const TIMED_OUT = -1712
const NOT_ALLOWED = -1743

/**
 * What the user can do if macOS doesn't let us control an application, or may still be asking them; undefined for other
 * failures.
 */
export function howToLetControl(
  { isLate, number }: Pick<ScriptFailure, 'isLate' | 'number'>,
  application: string,
): string | undefined {
  if (isLate) {
    return `${application} did not respond in time. If macOS is asking whether DuvevOV may control it, allow that, then ask me again.`
  }
  if (number !== NOT_ALLOWED) return undefined
  return `macOS has not granted DuvevOV permission to control ${application}. Allow it in System Settings → Privacy & Security → Automation, where it is listed as ${listedName()}, then ask me again.`
}
