import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { ExplainedError } from '../errors/index.ts'
import { openDatabase } from '../storage/sqlite.ts'
import { counter, type Report } from './progress.ts'
import { unpackArchive } from './readArchive.ts'
import { DATABASE_FILE } from './tree.ts'

interface UnpackOrder {
  readonly archive: string
  /** An empty one, or none yet. */
  readonly folder: string
  /** As the archive's manifest has it. */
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
  // A workspace that an earlier version restored holds that backup's manifest, and counts it.
  if (unpacked < fileCount - 1) {
    throw new ExplainedError(
      `Extracted ${unpacked} files but manifest expects ${fileCount}. Archive may be corrupted.`,
    )
  }
  checkDatabase(join(folder, DATABASE_FILE))
}

function checkDatabase(path: string): void {
  if (!existsSync(path)) throw new ExplainedError('The backup holds no database.')
  const database = openDatabase(path)
  try {
    const [fault] = database.all<{ quick_check: string }>('PRAGMA quick_check(1)')
    if (fault?.quick_check !== 'ok') throw new ExplainedError('The backup’s database is damaged.')
  } finally {
    database.close()
  }
}
