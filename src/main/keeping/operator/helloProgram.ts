import { execFile } from 'node:child_process'
import { companionPath } from '../../frame/desktopAccess/index.ts'

const OUTPUT_LIMIT = 64 * 1024

/** The companion program that speaks with Windows Hello. */
export const helloProgram = (): string => companionPath('tvk-hello.exe')

/** The first line that the program answers; null if the run failed, even if it had written something before. */
export function askHelloProgram(program: string, args: string[], timeout: number): Promise<string | null> {
  const options = { timeout, killSignal: 'SIGKILL', maxBuffer: OUTPUT_LIMIT, windowsHide: true } as const
  return new Promise(resolve => {
    execFile(program, args, options, (error, output) => resolve(error ? null : firstLine(output)))
  })
}

const firstLine = (output: string) => output.trim().split('\n', 1)[0]?.trim() ?? ''
