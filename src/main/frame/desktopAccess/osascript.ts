import { execFile } from 'node:child_process'

const MOST_OUTPUT = 20_000_000

export interface ScriptLimits {
  readonly timeoutMs?: number
  readonly signal?: AbortSignal
}

export type ScriptResult =
  | { readonly ok: true; readonly output: string }
  | {
      readonly ok: false
      /** The error's number on macOS, which is the same in every language. */
      readonly number?: number
      readonly isLate: boolean
      /** The first line of the error's text. */
      readonly said: string
    }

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
