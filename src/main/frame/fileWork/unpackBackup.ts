import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { ExplainedError } from '../errors/index.ts'
import { DatabaseFailure } from '../storage/databaseFailure.ts'
import { type Database, openDatabase } from '../storage/sqlite.ts'
import { counter, type Report } from './progress.ts'
import { unpackArchive } from './readArchive.ts'
import { DATABASE_FILE } from './tree.ts'

interface UnpackOrder {
  readonly archive: string
  /** An empty one, or none yet. */
  readonly folder: string
  /** The number of files that the archive's manifest names. */
  readonly fileCount: number
}

/** Unpacks a backup, and fails unless a workspace can start from it. */
export async function unpackBackup({ archive, folder, fileCount }: UnpackOrder, report: Report) {
  const count = counter(
    report,
    'archiving',
    fileCount,
    current => `Extracting… ${current} / ${fileCount} files`,
  )
  const unpacked = await unpackArchive(archive, folder, count)
  // Workspaces that an earlier version has restored still have that backup's manifest in them. Their own backups count
  // it as a file, and it isn't unpacked.
  if (unpacked < fileCount - 1) {
    throw new ExplainedError(
      `Extracted ${unpacked} files but manifest expects ${fileCount}. Archive may be corrupted.`,
    )
  }
  checkDatabase(join(folder, DATABASE_FILE))
}

/** Unpacks only the database of a backup, and fails unless it is whole. */
export async function unpackDatabase({ archive, folder }: Pick<UnpackOrder, 'archive' | 'folder'>) {
  await unpackArchive(archive, folder, undefined, DATABASE_FILE)
  checkDatabase(join(folder, DATABASE_FILE))
}

function checkDatabase(path: string): void {
  if (!existsSync(path)) throw new ExplainedError('The backup holds no database.')
  if (!isSound(path)) throw new ExplainedError('The backup’s database is damaged. Try another backup.')
}

function isSound(path: string): boolean {
  let database: Database | undefined
  try {
    database = openDatabase(path)
    const [fault] = database.all<{ quick_check: string }>('PRAGMA quick_check(1)')
    return fault?.quick_check === 'ok'
  } catch (error) {
    // The failure's own sentence speaks of the database that is in use, and this is another one.
    if (error instanceof DatabaseFailure && error.fault === 'damaged') return false
    throw error
  } finally {
    database?.close()
  }
}
