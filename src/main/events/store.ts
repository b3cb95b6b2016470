import { randomUUID } from 'node:crypto'
import type { AppEvent } from '../../contract/index.ts'
import { db, json, table, value } from '../storage/index.ts'

const events = table<AppEvent>('app_events', {
  id: value(),
  workspaceId: value(),
  type: value(),
  payload: json(),
  timestamp: value(),
})

export function addEvent(input: Pick<AppEvent, 'workspaceId' | 'type' | 'payload'>): AppEvent {
  const { workspaceId, type, payload } = input
  const event = { id: randomUUID(), workspaceId, type, payload, timestamp: new Date().toISOString() }
  events.insert(event)
  return event
}

/** The newest first. */
export function listEvents(workspaceId: string, limit = 200): AppEvent[] {
  return events.all('WHERE workspace_id = ? ORDER BY timestamp DESC, rowid DESC LIMIT ?', [
    workspaceId,
    limit,
  ])
}

export function clearEvents(workspaceId: string): void {
  db.run('DELETE FROM app_events WHERE workspace_id = ?', [workspaceId])
}
