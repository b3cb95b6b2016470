/*
 * Creates the tables for recorded meetings and for joins armed ahead of time, then adds the
 * columns that came later.
 */
import { db } from '../db.ts'
import { addColumns } from './columns.ts'

export function prepareMeetingTables(): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS meetings (
      id TEXT PRIMARY KEY,
      title TEXT NOT NULL,
      started_at TEXT NOT NULL,
      ended_at TEXT,
      status TEXT NOT NULL DEFAULT 'recording',
      transcript_path TEXT NOT NULL,
      minutes_path TEXT
    );
    CREATE TABLE IF NOT EXISTS armed_joins (
      id TEXT PRIMARY KEY,
      event_id TEXT NOT NULL,
      title TEXT NOT NULL,
      starts_at TEXT NOT NULL,
      ends_at TEXT NOT NULL,
      mode TEXT NOT NULL,
      meeting_url TEXT,
      app_id TEXT,
      status TEXT NOT NULL DEFAULT 'armed'
    );
  `)

  // These columns have no default, so rows from before they were added hold NULL in them and
  // readers must expect that.
  addColumns('armed_joins', { event_starts_at: 'TEXT', calendar_id: 'TEXT' })
  addColumns('meetings', { mode: 'TEXT', app_id: 'TEXT', unshown: 'TEXT' })
}
