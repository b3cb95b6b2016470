import { randomUUID } from 'node:crypto'
import type { ChiefActionRecord, ChiefEvent, ChiefMessage, MeetingDone } from '../../../contract/index.ts'
import { broadcastToRenderer } from '../../frame/messages/index.ts'
import { db, isWriteWaiting, type SqlValue, table, value, writeWhenRoom } from '../../frame/storage/index.ts'
import { eventIn, eventMessage } from './events.ts'
import { withNames } from './names.ts'
import { EVENT, touchChiefSession, wasDeleted } from './sessions.ts'

const PAGE = 40
/** Messages can share a time only if another version stored them; then the order of storing counts. */
const LATEST = 'ORDER BY created_at DESC, rowid DESC LIMIT ?'

/** `event` is null if a message is no more than its words, and missing if an earlier version stored it. */
type Row = Omit<ChiefMessage, 'event'> & { readonly event?: ChiefEvent | null }

const OPTIONAL = {
  read: (stored: SqlValue | undefined) => (stored ? String(stored) : undefined),
  write: (text: string | undefined) => text ?? null,
}

const messages = table<Row>('chief_conversations', {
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
  event: {
    column: 'event_json',
    read: stored => (stored === null ? undefined : JSON.parse(String(stored))),
    write: event => JSON.stringify(event),
    otherwise: null,
  },
  undone: OPTIONAL,
  workOf: OPTIONAL,
})

type More = Partial<Pick<Row, 'actions' | 'createdAt' | 'event' | 'undone' | 'workOf'>> & {
  /** The user's message that it answers. What was noted there stands here from now on. */
  readonly answerTo?: string
}

/** Adds a message and answers its id. The first message also creates the session. */
export function insertChiefMessage(...message: Parameters<typeof store>): string {
  const id = store(...message)
  const [sessionId] = message
  broadcastToRenderer('chief:stored', { sessionId })
  return id
}

/** As a part of something larger, of which windows hear once all of it is stored. */
function store(
  sessionId: string,
  role: ChiefMessage['role'],
  content: string,
  { event = null, answerTo, ...more }: More = {},
): string {
  const id = randomUUID()
  db.transaction(() => {
    const createdAt = touchChiefSession(sessionId)
    messages.insert({ id, sessionId, role, content, inputMode: 'text', createdAt, event, ...more })
    if (!answerTo) return
    noteDeeds(answerTo, [])
    // What couldn’t begin meanwhile stands below the reply that tells of it.
    const since = 'AND created_at > (SELECT created_at FROM chief_conversations WHERE id = ?)'
    for (const { id, event } of messages.where({ sessionId }, since, [answerTo]))
      if (event?.type === 'unbegun') messages.update(id, { createdAt: touchChiefSession(sessionId) })
  })
  return id
}

/** Adds what the chief has said or done. On a full disk, that takes its place once there is room. */
export function insertWhenRoom(sessionId: string, content: string, more: More): void {
  let late: More = {}
  writeWhenRoom(`message ${randomUUID()} of a conversation`, () => {
    if (wasDeleted(sessionId)) return
    db.transaction(() => {
      store(sessionId, 'assistant', content, { ...more, ...late })
      for (const change of early.values()) change()
    })
    broadcastToRenderer('chief:stored', { sessionId })
  })
  late = { createdAt: new Date().toISOString() }
}

/** By name: changes of messages that may still wait for room. */
const early = new Map<string, () => void>()

/** Changes a message or, if there is no room for that or for the message yet, does so once there is. */
function changeWhenRoom(name: string, sql: string, values: readonly SqlValue[]): void {
  const change = () => db.run(sql, values)
  writeWhenRoom(name, () => {
    if (change() > 0) early.delete(name)
    else if (isWriteWaiting()) early.set(name, change)
  })
}

/** The latest messages, oldest first. */
export function listChiefMessages(sessionId: string, limit = PAGE): ChiefMessage[] {
  return messages.where({ sessionId }, LATEST, [limit]).reverse().map(messageOf)
}

export const countChiefMessages = (sessionId: string): number =>
  db.get<{ count: number }>('SELECT count(*) AS count FROM chief_conversations WHERE session_id = ?', [
    sessionId,
  ])?.count ?? 0

/** What the user has said in any conversation with this text in it. */
export const listUserMessagesWith = (text: string): string[] =>
  db
    .all<{ content: string }>(
      "SELECT content FROM chief_conversations WHERE role = 'user' AND instr(lower(content), ?) > 0",
      [text],
    )
    .map(({ content }) => content)

/** The messages that precede the given time, oldest first. */
export function listChiefMessagesBefore(
  sessionId: string,
  beforeCreatedAt: string,
  limit = PAGE,
): ChiefMessage[] {
  return messages
    .where({ sessionId }, `AND created_at < ? ${LATEST}`, [beforeCreatedAt, limit])
    .reverse()
    .map(messageOf)
}

/**
 * Some of the chief's messages are stored before their turn has ended. This adds what was said and done in the same turn
 * before the latest of them, with whose words `content` ends. Another one may have come since.
 */
export function completeLatest(
  sessionId: string,
  content: string,
  actions: readonly ChiefActionRecord[],
  workOf?: string,
): void {
  const last = messages
    .where({ sessionId, role: 'assistant' }, LATEST, [PAGE])
    .find(message => content.endsWith(message.content))
  if (!last) return
  messages.update(last.id, { content, actions, workOf, event: eventIn(content) ?? null })
  broadcastToRenderer('chief:stored', { sessionId })
}

/** Notes beside a message of the user what was done for it, as long as no answer tells that. */
export function noteDeeds(messageId: string, actions: readonly ChiefActionRecord[]): void {
  messages.update(messageId, { actions })
}

/** The messages of the user for which something was done, and that have no answer yet. */
export const listWithDeeds = (): ChiefMessage[] =>
  messages.all("WHERE role = 'user' AND actions_json IS NOT NULL", []).map(messageOf)

/** Notes in the message with a question that the user has answered it, and whether what they approved is being done. */
export function noteDecision(sessionId: string, token: string, isBegun = false): void {
  changeWhenRoom(
    `the decision on ${token}`,
    `UPDATE chief_conversations
     SET event_json = json_set(event_json, '$.proposal.isDecided', json('true'), '$.proposal.isBegun', json(?))
     WHERE session_id = ? AND ${EVENT} ->> '$.proposal.token' = ?`,
    [String(isBegun), sessionId, token],
  )
  broadcastToRenderer('chief:stored', { sessionId, settled: token })
}

/** The agents whose work the goal of a task on the screen may quote: those of whom its proposal tells. */
export const workOfGoal = (sessionId: string, goal: string): string | undefined =>
  messages.first(
    `WHERE session_id = ? AND ${EVENT} ->> '$.type' = 'task' AND ${EVENT} ->> '$.goal' = ? ${LATEST}`,
    [sessionId, goal, 1],
  )?.workOf

/** The messages with a question that was approved, where it isn't known yet what has come of that. */
export const listBegun = (): ChiefMessage[] =>
  messages.all(`WHERE event_json LIKE '%"isBegun":true%'`, []).map(messageOf)

/**
 * Tells in a conversation how a meeting has ended. That takes the place of what was told of the same one before, such as
 * why it had no minutes.
 */
export function tellMeeting(sessionId: string, end: MeetingDone): void {
  const told = db.transaction(() => {
    const before = forgetMeeting(end.meetingId)
    const isSettled = end.status !== 'done' || end.actionItems.length === 0 || before
    const { content, event } = eventMessage({ type: 'meeting', end, isSettled })
    store(sessionId, 'assistant', content, { event })
    return listChiefMessages(sessionId, 1)[0]
  })
  broadcastToRenderer('chief:stored', { sessionId, told })
}

const OF_MEETING = `${EVENT} ->> '$.end.meetingId' = ?`

/** Removes what was told of a meeting. Answers whether the user had chosen what agents do of it. */
export function forgetMeeting(meetingId: string): boolean {
  const [last] = messages.all(`WHERE ${OF_MEETING}`, [meetingId])
  if (last) messages.remove(last.id)
  return last?.event?.type === 'meeting' && last.event.end.status === 'done' && last.event.isSettled
}

/** The user has chosen what agents do of a meeting. */
export function settleMeeting(meetingId: string): void {
  db.run(
    `UPDATE chief_conversations SET event_json = json_set(event_json, '$.isSettled', json('true')) WHERE ${OF_MEETING}`,
    [meetingId],
  )
}

/** Notes beside a proposed task on the screen that it was started: it isn't offered again. */
export function noteTaskStart(sessionId: string, proposalId: string, taskId: string): void {
  changeWhenRoom(
    `the start of ${proposalId}`,
    `UPDATE chief_conversations SET event_json = json_set(event_json, '$.taskId', ?)
     WHERE session_id = ? AND ${EVENT} ->> '$.proposal.id' = ?`,
    [taskId, sessionId, proposalId],
  )
}

function messageOf({ event: stored, ...message }: Row): ChiefMessage {
  const isOld = stored === undefined && message.role === 'assistant'
  const event = isOld ? named(eventIn(message.content)) : stored
  return event ? { ...message, event } : message
}

/** Questions of earlier versions hold ids. This puts names in their place. */
const named = (event: ChiefEvent | undefined): ChiefEvent | undefined =>
  event?.type === 'proposal'
    ? { ...event, proposal: { ...event.proposal, paramsSummary: withNames(event.proposal.paramsSummary) } }
    : event

/** The actions that are stored with a message; undefined if there are none. */
function parseActions(raw: SqlValue | undefined): ChiefActionRecord[] | undefined {
  if (typeof raw !== 'string') return undefined
  try {
    const actions: unknown = JSON.parse(raw)
    return Array.isArray(actions) && actions.length > 0 ? actions : undefined
  } catch {
    return undefined
  }
}
