import { db, writeWaiting } from '../storage/index.ts'

const EVERY_MS = 5 * 60_000

/** The newest changes lie in a log beside the database: a copy of its file alone, as backups make it, lacks them. */
export function keepDatabaseFileWhole(): void {
  setInterval(() => {
    try {
      db.exec('PRAGMA wal_checkpoint(PASSIVE)')
    } catch (error) {
      console.warn('[Storage] The database file could not be brought up to date:', error)
    }
  }, EVERY_MS).unref()
  // After everything that still writes as the application quits.
  process.once('exit', () => {
    writeWaiting()
    db.close()
  })
}
