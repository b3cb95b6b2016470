import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { systemProgram } from './powershell.ts'

const run = promisify(execFile)
const TIME_LIMIT_MS = 3000

/** A text in the registry of Windows. Fails if there is no such value. */
export async function registryText(key: string, value: string): Promise<string | undefined> {
  const { stdout } = await run(systemProgram('reg.exe'), ['query', key, '/v', value], {
    timeout: TIME_LIMIT_MS,
    windowsHide: true,
  })
  return new RegExp(`${value}\\s+REG_SZ\\s+(.*)`).exec(stdout)?.[1]?.trim() || undefined
}
