import { ExplainedError } from '../errors/index.ts'
import { DatabaseFailure } from './databaseFailure.ts'
import { isDiskFull } from './diskFull.ts'
import { DB_PATH, makeFolder, REQUIRED_DIRS, WORKSPACE_DIR } from './root.ts'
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
    for (const folder of [WORKSPACE_DIR, ...REQUIRED_DIRS]) createFolder(folder)
    return openWorkspaceDatabase()
  } catch (error) {
    failure = error as Error
    return unusable(failure)
  }
}

/** What agents know of their user isn't for the computer's other users. */
function createFolder(folder: string): void {
  try {
    if (makeFolder(folder)) console.log(`[Storage] Created directory: ${folder}`)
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
    const advice = 'Put a copy from a backup in its place'
    throw explained(`DuvevOV can't open its database ${DB_PATH}`, error, advice)
  }
}

function explained(what: string, cause: unknown, advice: string): Error {
  if (cause instanceof DatabaseFailure) return cause
  const reason = cause instanceof Error ? cause.message : String(cause)
  const first = isDiskFull(cause) ? 'Make room on the disk' : advice
  return new ExplainedError(`${what} (${reason}). ${first}, then start DuvevOV again.`, undefined, { cause })
}

function unusable(error: Error): Database {
  const fail = () => {
    throw error
  }
  return { run: fail, get: fail, all: fail, exec: fail, check: fail, transaction: fail, close() {} }
}
