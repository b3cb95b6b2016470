import { randomUUID } from 'node:crypto'
import { db, table, value } from '../../storage/index.ts'

/** What a watched spreadsheet held when it was last looked at. */
export interface SheetsTriggerSnapshot {
  readonly workflowId: string
  readonly spreadsheetId: string
  readonly sheetRange: string
  readonly lastRowCount: number
  /** The rows as a JSON list. */
  readonly lastRowsJson: string
  readonly lastCheckedAt: string
}

const snapshots = table<SheetsTriggerSnapshot>(
  'sheets_trigger_snapshots',
  {
    workflowId: value(),
    spreadsheetId: value(),
    sheetRange: value(),
    lastRowCount: value(),
    lastRowsJson: value(),
    lastCheckedAt: value(),
  },
  'workflow_id',
)

export const getSheetsTriggerSnapshot = (workflowId: string): SheetsTriggerSnapshot | null =>
  snapshots.get(workflowId)

export function saveSheetsTriggerSnapshot(snapshot: SheetsTriggerSnapshot): void {
  if (!snapshots.update(snapshot.workflowId, snapshot)) snapshots.insert(snapshot)
}

/** What there is when a workflow begins to watch starts nothing: after this, that holds for each of them again. */
export function forgetSeenEvents(): void {
  db.exec('DELETE FROM connector_seen_events; DELETE FROM sheets_trigger_snapshots')
}

/** An event starts its workflow once, however often the service tells of it. */
export function markEventSeen(workflowId: string, eventId: string): void {
  db.run(
    `INSERT INTO connector_seen_events (id, workflow_id, event_id, seen_at) VALUES (?, ?, ?, ?)
     ON CONFLICT (workflow_id, event_id) DO NOTHING`,
    [randomUUID(), workflowId, eventId, new Date().toISOString()],
  )
}

export const isEventSeen = (workflowId: string, eventId: string): boolean =>
  db.get('SELECT 1 FROM connector_seen_events WHERE workflow_id = ? AND event_id = ?', [
    workflowId,
    eventId,
  ]) !== null
