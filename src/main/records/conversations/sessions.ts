import type { ChiefSessionSummary } from '../../../contract/index.ts'
import { db, soundJson } from '../../frame/storage/index.ts'

const TITLE_LENGTH = 40

export const EVENT = soundJson('event_json')

type SessionRow = Omit<ChiefSessionSummary, 'defaultTitle'> & { readonly firstWords: string | null }

/** All sessions, the most recently used first. */
export function listChiefSessions(): ChiefSessionSummary[] {
  const sessions = db.all<SessionRow>(`
    SELECT id, title, created_at AS createdAt, updated_at AS updatedAt,
      (SELECT count(*) FROM chief_conversations WHERE session_id = session.id) AS messageCount,
      coalesce(
        (SELECT content FROM chief_conversations WHERE session_id = session.id AND role = 'user'
          ORDER BY created_at, rowid LIMIT 1),
        (SELECT ${EVENT} ->> '$.end.title' FROM chief_conversations
          WHERE session_id = session.id AND ${EVENT} ->> '$.type' = 'meeting'
          ORDER BY created_at, rowid LIMIT 1)) AS firstWords
    FROM chief_sessions AS session WHERE archived = 0 ORDER BY updated_at DESC`)
  return sessions.map(({ firstWords, ...session }) => ({
    ...session,
    defaultTitle: titleFrom(firstWords ?? ''),
  }))
}

export function getMostRecentChiefSession(): string | null {
  const sql = 'SELECT id FROM chief_sessions WHERE archived = 0 ORDER BY updated_at DESC LIMIT 1'
  return db.get<{ id: string }>(sql)?.id ?? null
}

const deleted = new Set<string>()

/** Whether the user has deleted a session. A message that comes later would bring it back. */
export const wasDeleted = (sessionId: string): boolean => deleted.has(sessionId)

/** Renames a session. A blank title brings the default one back. */
export function renameChiefSession(id: string, title: string): void {
  db.run('UPDATE chief_sessions SET title = ? WHERE id = ?', [title.trim() || null, id])
}

export function deleteChiefSession(id: string): { deletedMessages: number } {
  deleted.add(id)
  return db.transaction(() => {
    const deletedMessages = db.run('DELETE FROM chief_conversations WHERE session_id = ?', [id])
    db.run('DELETE FROM chief_sessions WHERE id = ?', [id])
    return { deletedMessages }
  })
}

/**
 * Notes that a session, new or not, gets a message, and answers the message's time. It is later than that of every
 * message before, whatever the clock says: history is read in the order of these times.
 */
export function touchChiefSession(id: string): string {
  deleted.delete(id)
  const last = db.get<{ updated_at: string }>('SELECT updated_at FROM chief_sessions WHERE id = ?', [id])
  const next = last ? Date.parse(last.updated_at) + 1 : 0
  const now = new Date(Math.max(Date.now(), next || 0)).toISOString()
  db.run(
    `INSERT INTO chief_sessions (id, created_at, updated_at) VALUES (?1, ?2, ?2)
     ON CONFLICT (id) DO UPDATE SET updated_at = excluded.updated_at`,
    [id, now],
  )
  return now
}

function titleFrom(words: string): string {
  const text = words.replace(/\s+/g, ' ').trim()
  // Cuts between whole characters, so that no emoji is cut in half.
  const characters = [...text.slice(0, 2 * TITLE_LENGTH + 2)]
  if (characters.length > TITLE_LENGTH) return `${characters.slice(0, TITLE_LENGTH).join('').trimEnd()}…`
  return text || 'Empty conversation'
}
