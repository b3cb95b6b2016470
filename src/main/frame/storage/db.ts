import { existsSync, readdirSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { ExplainedError } from '../errors/index.ts'
import { DatabaseFailure } from './databaseFailure.ts'
import { isDiskFull } from './diskFull.ts'
import { appendLine } from './log.ts'
import { DB_PATH, makeFolder, REQUIRED_DIRS, WORKSPACE_DIR } from './root.ts'
import { type Database, openDatabase } from './sqlite.ts'

/** Says that the database was found damaged. */
const DAMAGED = `${DB_PATH}-damaged`
/** What a workspace has only after somebody has worked in it. */
const WORK = ['workspace/artifacts', 'workspace/agents']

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

/** Makes a folder that the computer's other users can't open, since agents keep in it what they know of their user. */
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
    if (isLost()) throw new DatabaseFailure('damaged', DB_PATH, new Error('It is empty or missing.'))
    opened = openDatabase(DB_PATH, { onDamage: () => appendLine(DAMAGED, new Date().toISOString()) })
    if (existsSync(DAMAGED)) examine(opened)
    opened.exec('PRAGMA journal_mode = WAL')
    opened.exec('PRAGMA foreign_keys = ON')
    return opened
  } catch (error) {
    opened?.close()
    const advice = 'Put a copy from a backup in its place'
    throw explained(`DuvevOV can't open its database ${DB_PATH}`, error, advice)
  }
}

/**
 * Whether there was a database with something in it. The very first start finds none, or an empty file after a crash,
 * but no work beside it. Notes alone may have been brought along from elsewhere.
 */
function isLost(): boolean {
  const size = statSync(DB_PATH, { throwIfNoEntry: false })?.size
  if (size) return false
  return (size === 0 ? ['memory', ...WORK] : WORK).some(folder =>
    readdirSync(join(WORKSPACE_DIR, folder), { recursive: true, withFileTypes: true }).some(entry =>
      entry.isFile(),
    ),
  )
}

/** Damage that was met while somebody worked may lie where no start looks. */
function examine(database: Database): void {
  const [fault] = database.all<{ integrity_check: string }>('PRAGMA integrity_check(1)')
  if (fault?.integrity_check !== 'ok') {
    throw new DatabaseFailure('damaged', DB_PATH, new Error(fault?.integrity_check))
  }
  rmSync(DAMAGED)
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
