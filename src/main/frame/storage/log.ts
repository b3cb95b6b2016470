import { appendFileSync, existsSync, renameSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { withoutSecrets } from '../errors/index.ts'
import { WORKSPACE_PATH } from './root.ts'

export const LOGS_DIR = join(WORKSPACE_PATH, 'logs')
export const MAX_LOG_BYTES = 5 * 1024 * 1024
export const KEEP_ARCHIVES = 3

export function appLogPath(): string {
  return join(LOGS_DIR, 'app.log')
}

/** Writes to the application log whatever the console does. */
export function logToDisk(message: string): void {
  appendLine(appLogPath(), `${new Date().toISOString()} ${message}`)
}

/** Never throws: a full disk or a locked file costs the line and nothing else. */
export function appendLine(logPath: string, line: string): void {
  try {
    rotateIfNeeded(logPath)
    appendFileSync(logPath, `${withoutSecrets(line)}\n`)
  } catch {}
}

function rotateIfNeeded(logPath: string): void {
  try {
    const size = statSync(logPath, { throwIfNoEntry: false })?.size ?? 0
    if (size < MAX_LOG_BYTES) return
    for (let n = KEEP_ARCHIVES; n > 0; n--) {
      const newer = n === 1 ? logPath : `${logPath}.${n - 1}`
      if (existsSync(newer)) renameSync(newer, `${logPath}.${n}`)
    }
  } catch {}
}
