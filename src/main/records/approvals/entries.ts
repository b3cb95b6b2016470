import { randomUUID } from 'node:crypto'
import { db } from '../../frame/storage/index.ts'
import { approvalsChanged } from './changed.ts'

/** Notes that a record waits for a decision. It has one entry for each kind of decision. */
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
