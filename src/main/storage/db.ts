import { existsSync, mkdirSync } from 'node:fs'
import { ExplainedError } from '../errors/index.ts'
import { isDiskFull } from './diskFull.ts'
import { DEFAULT_ROOT, POINTER_FILE } from './pointer.ts'
import { DB_PATH, REQUIRED_DIRS, WORKSPACE_DIR } from './root.ts'
import { type Database, openDatabase } from './sqlite.ts'

let failure: Error | null = null

/** The one connection of the process, used synchronously by every store until the process ends. */
export const db: Database = open()

/** Why there is no workspace to work in, as a sentence for the user; every use of `db` throws it too. */
export function storageFailure(): Error | null {
  return failure
}

function open(): Database {
  try {
    for (const folder of REQUIRED_DIRS) createFolder(folder)
    return openWorkspaceDatabase()
  } catch (error) {
    failure = error as Error
    return unusable(failure)
  }
}

/** For the user alone: what agents know of them isn't for the computer's other users. */
function createFolder(folder: string): void {
  try {
    const created = mkdirSync(folder, { recursive: true, mode: 0o700 })
    if (created) console.log(`[Storage] Created directory: ${folder}`)
  } catch (error) {
    throw explained(`DuvevOV can't create the folder ${folder}`, error, 'Make sure that you may write there')
  }
}

function openWorkspaceDatabase(): Database {
  let opened: Database | undefined
  try {
    opened = openDatabase(DB_PATH)
    opened.exec('PRAGMA journal_mode = WAL')
    opened.exec('PRAGMA foreign_keys = ON')
    return opened
  } catch (error) {
    opened?.close()
    // Its newest changes would be mixed into whatever database takes the place of this one.
    const log = `${DB_PATH}-wal`
    const replaced = existsSync(log) ? `in its place and delete ${log}` : 'in its place'
    const advice = `Make sure that you may write to it, or put a copy from a backup ${replaced}`
    throw explained(`DuvevOV can't open its database ${DB_PATH}`, error, advice)
  }
}

function explained(what: string, cause: unknown, advice: string): Error {
  const reason = cause instanceof Error ? cause.message : String(cause)
  const elsewhere =
    WORKSPACE_DIR === DEFAULT_ROOT ? '' : `, or delete ${POINTER_FILE} to use ${DEFAULT_ROOT} instead`
  const first = isDiskFull(cause) ? 'Make room on the disk' : advice
  return new ExplainedError(
    `${what} (${reason}). ${first}${elsewhere}, then start DuvevOV again.`,
    undefined,
    { cause },
  )
}

function unusable(error: Error): Database {
  const fail = () => {
    throw error
  }
  return { run: fail, get: fail, all: fail, exec: fail, transaction: fail, close() {} }
}
