import { randomUUID } from 'node:crypto'
import { db } from '../storage/index.ts'
import { approvalsChanged } from './changed.ts'

/** An index of records that wait for the user. Whether one still does is worked out from the record. */
export function createEntryTable(): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS pending_approvals (
      id TEXT PRIMARY KEY,
      kind TEXT NOT NULL,
      entity_table TEXT NOT NULL,
      entity_id TEXT NOT NULL,
      session_id TEXT,
      summary TEXT NOT NULL,
      durable INTEGER NOT NULL DEFAULT 1,
      created_at TEXT NOT NULL,
      UNIQUE (kind, entity_id)
    )`)
}

/** A record is indexed once for each kind of decision. */
export function indexApproval(
  kind: string,
  entityTable: string,
  entityId: string,
  sessionId: string | null,
  summary: string,
): void {
  db.run(
    `INSERT INTO pending_approvals (id, kind, entity_table, entity_id, session_id, summary, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING`,
    [randomUUID(), kind, entityTable, entityId, sessionId, summary, new Date().toISOString()],
  )
  approvalsChanged()
}
