import { randomUUID } from 'node:crypto'
import { setImmediate } from 'node:timers/promises'
import { type AppEvent, eventTitle } from '../../../contract/app.ts'
import { subjectOfStudy } from '../../../contract/naming.ts'
import { ANYBODY, STRANGERS, workOfTask } from '../../../contract/workOf.ts'
import { handle } from '../messages/index.ts'
import { db, json, table, value } from '../storage/index.ts'
import { fold, wordsIn } from '../text/index.ts'

type StoredEvent = Omit<AppEvent, 'request' | 'agentId'>

const events = table<StoredEvent>('app_events', {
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

/** How many events are looked at before others are answered. */
const PIECE = 500

/** The newest events first. */
export const listEvents = (workspaceId: string, limit = 200): AppEvent[] =>
  withRequests(newest(workspaceId, limit))

/** The events that contain every word of a query, the newest first. Others are answered while it looks. */
export async function findEvents(workspaceId: string, query: string, limit = 200): Promise<AppEvent[]> {
  const words = wordsIn(query)
  const found: AppEvent[] = []
  for (let past: StoredEvent | undefined; ; await setImmediate()) {
    const piece = newest(workspaceId, PIECE, past)
    found.push(...withRequests(piece, 1000).filter(event => isAbout(event, words)))
    past = piece.at(-1)
    if (!past || found.length >= limit) return found.slice(0, limit)
  }
}

/** Those that come after a given one, if there is one. Events can have the same time. */
function newest(workspaceId: string, limit: number, past?: StoredEvent): StoredEvent[] {
  const after = past
    ? 'AND timestamp <= ? AND (timestamp, rowid) < (?, (SELECT rowid FROM app_events WHERE id = ?))'
    : ''
  const place = past ? [past.timestamp, past.timestamp, past.id] : []
  return events.all(`WHERE workspace_id = ? ${after} ORDER BY timestamp DESC, rowid DESC LIMIT ?`, [
    workspaceId,
    ...place,
    limit,
  ])
}

function isAbout(event: AppEvent, words: readonly string[]): boolean {
  const text = told(event)
  return words.every(word => text.includes(word))
}

export function clearEvents(workspaceId: string): void {
  db.run('DELETE FROM app_events WHERE workspace_id = ?', [workspaceId])
}

/** Adds what is known of the events' tasks. Of a request only the beginning, since it can be as long as a book. */
function withRequests(list: readonly StoredEvent[], length = 100): AppEvent[] {
  const ids = list.map(({ payload }) => payload.taskId ?? null)
  const tasks = db.all<{ id: string; text: string; agentId: string; agentName: string; meta: string }>(
    `SELECT id, substr(text, 1, ?) AS text, agent_id AS agentId, agent_name AS agentName, meta FROM tasks
     WHERE json_valid(meta) AND id IN (SELECT value FROM json_each(?))`,
    [length, JSON.stringify(ids)],
  )
  const known = new Map<unknown, Pick<AppEvent, 'request' | 'agentId'>>(
    tasks.map(({ id, text, meta, ...task }) => [
      id,
      { request: text, agentId: workOfTask({ ...task, meta: JSON.parse(meta) }) },
    ]),
  )
  return list.map(event => {
    const { taskId, error, workflow } = event.payload
    // An error can quote the work of any agent, and what a service has answered.
    const otherwise = { agentId: error ? `${ANYBODY} ${STRANGERS}` : learnersOf(String(workflow)) }
    return { ...event, ...(known.get(taskId) ?? otherwise) }
  })
}

/** The agents who learn what the title of a study says; nothing for other workflows. */
export function learnersOf(title: string): string | undefined {
  const subject = subjectOfStudy(title)
  const learners = subject
    ? db.all<{ id: string }>('SELECT DISTINCT agent_id AS id FROM curricula WHERE domain = ?', [subject])
    : []
  return learners.map(({ id }) => id).join(' ') || undefined
}

/** What a person reads of an event, and so what a search looks at. Ids aren't a part of it. */
function told(event: AppEvent): string {
  const { payload, request } = event
  const details = Object.entries(payload).filter(([name]) => !name.endsWith('Id'))
  return fold([eventTitle(event), request, ...details.map(([, detail]) => detail)].join('\n'))
}

export function registerEventHandlers(): void {
  handle('event:list', (workspaceId, limit, query = '') =>
    query.trim() ? findEvents(workspaceId, query, limit) : listEvents(workspaceId, limit),
  )
  handle('event:clear', workspaceId => {
    clearEvents(workspaceId)
    return true
  })
}
