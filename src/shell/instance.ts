import { randomUUID } from 'node:crypto'
import {
  accessSync,
  constants,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  watch,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { whenFree } from './writable.ts'

export interface SecondStart {
  readonly argv: string[]
  readonly workingDirectory: string
  readonly additionalData: unknown
}

let held: { folder: string; lock: DatabaseSync } | undefined

/**
 * Reserves a folder for this process, since only one at a time may use it. The system releases it when the process
 * ends, for whatever reason.
 */
export function holdFolder(folder: string): boolean {
  if (held?.folder === folder) return true
  mkdirSync(folder, { recursive: true })
  // This is checked first: on a disk that has become read-only, an existing lock could still be taken.
  accessSync(folder, constants.W_OK)
  const lock = new DatabaseSync(join(folder, 'instance.lock'), { timeout: 0 })
  try {
    lock.exec('BEGIN EXCLUSIVE')
  } catch (error) {
    lock.close()
    if ((error as { errcode?: number }).errcode === 5) return false
    throw error
  }
  releaseFolder()
  held = { folder, lock }
  return true
}

export function releaseFolder(): void {
  held?.lock.close()
  held = undefined
}

/** Tells the process that uses the folder that the application was started a second time. */
export function reportSecondStart(folder: string, start: SecondStart): void {
  const reports = reportFolder(folder)
  const draft = join(reports, randomUUID())
  writeFileSync(draft, JSON.stringify(start))
  linkSync(draft, `${draft}.json`)
  rmSync(draft, whenFree)
}

export function watchSecondStarts(folder: string, listener: (start: SecondStart) => void): void {
  const reports = reportFolder(folder)
  for (const name of readdirSync(reports)) rmSync(join(reports, name), whenFree)
  watch(reports, { persistent: false }, () => {
    const names = existsSync(reports) ? readdirSync(reports) : []
    for (const name of names.filter(name => name.endsWith('.json'))) {
      const start: SecondStart = JSON.parse(readFileSync(join(reports, name), 'utf8'))
      rmSync(join(reports, name), whenFree)
      listener(start)
    }
  })
}

function reportFolder(folder: string): string {
  const reports = join(folder, 'second-starts')
  mkdirSync(reports, { recursive: true, mode: 0o700 })
  return reports
}
