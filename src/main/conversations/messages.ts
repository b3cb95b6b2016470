import { randomUUID } from 'node:crypto'
import type { ChiefActionRecord, ChiefMessage } from '../../contract/index.ts'
import { db, type SqlValue, table, value } from '../storage/index.ts'
import { touchChiefSession } from './sessions.ts'

const PAGE = 40
/** Messages can share a time only if another version stored them; then the order of storing counts. */
const LATEST = 'ORDER BY created_at DESC, rowid DESC LIMIT ?'

const messages = table<ChiefMessage>('chief_conversations', {
  id: value(),
  sessionId: value(),
  role: value(),
  content: value(),
  inputMode: value(),
  createdAt: value(),
  actions: {
    column: 'actions_json',
    read: parseActions,
    write: actions => (actions?.length ? JSON.stringify(actions) : null),
  },
})

/** Answers the new message's id. The session comes into being with its first message. */
export function insertChiefMessage(
  sessionId: string,
  role: ChiefMessage['role'],
  content: string,
  inputMode = 'text',
  actions?: readonly ChiefActionRecord[],
): string {
  return db.transaction(() => {
    const id = randomUUID()
    const createdAt = touchChiefSession(sessionId)
    messages.insert({ id, sessionId, role, content, inputMode, createdAt, actions })
    return id
  })
}

/** The latest messages, oldest first. */
export function listChiefMessages(sessionId: string, limit = PAGE): ChiefMessage[] {
  return messages.where({ sessionId }, LATEST, [limit]).reverse()
}

/** The messages that precede the given time, oldest first. */
export function listChiefMessagesBefore(
  sessionId: string,
  beforeCreatedAt: string,
  limit = PAGE,
): ChiefMessage[] {
  return messages.where({ sessionId }, `AND created_at < ? ${LATEST}`, [beforeCreatedAt, limit]).reverse()
}

/** Undefined for anything but a list with something in it. */
export function parseActions(raw: SqlValue | undefined): ChiefActionRecord[] | undefined {
  if (typeof raw !== 'string') return undefined
  try {
    const actions: unknown = JSON.parse(raw)
    return Array.isArray(actions) && actions.length > 0 ? actions : undefined
  } catch {
    return undefined
  }
}
