import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { app } from 'electron'

const NAME = 'tvk-hello.exe'
const OUTPUT_LIMIT = 64 * 1024

/** Where the companion program that speaks with Windows Hello has to be; it may not be there. */
export function helloProgram(): string {
  // Node itself has no resources folder.
  const installed = process.resourcesPath && join(process.resourcesPath, NAME)
  return installed && existsSync(installed) ? installed : join(app.getAppPath(), 'resources', NAME)
}

/** The first line that the program answers; null when the run failed, whatever it wrote until then. */
export function askHelloProgram(program: string, args: string[], timeout: number): Promise<string | null> {
  const options = { timeout, killSignal: 'SIGKILL', maxBuffer: OUTPUT_LIMIT, windowsHide: true } as const
  return new Promise(resolve => {
    execFile(program, args, options, (error, output) => resolve(error ? null : firstLine(output)))
  })
}

const firstLine = (output: string) => output.trim().split('\n', 1)[0]?.trim() ?? ''
