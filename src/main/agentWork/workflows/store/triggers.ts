import { randomUUID } from 'node:crypto'
import { db, getAppPref, setAppPref, table, value } from '../../../frame/storage/index.ts'
import { listExternalEventWorkflows } from './workflows.ts'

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

/** Preference with what workflows have seen of their accounts' mail. */
export const MAIL_PREF = 'event_poller_mail'

/** Lets all workflows begin to watch anew. What exists by then starts nothing. */
export function forgetSeenEvents(): void {
  // Otherwise the first look at mail goes back some minutes, and what was just answered is answered again.
  const begun = Date.now()
  const looks = listExternalEventWorkflows().map(({ connectorAccountId }) => [connectorAccountId, begun])
  setAppPref(MAIL_PREF, JSON.stringify(Object.fromEntries(looks)))
  setAppPref(BLIND_PREF, '{}')
  db.exec(`
    DELETE FROM connector_seen_events;
    DELETE FROM connector_watches;
    DELETE FROM sheets_trigger_snapshots;
  `)
}

/** Looks in a row that couldn't tell a workflow what is new. */
interface Blind {
  readonly since: string
  /** The last look that was in vain. While the application is closed, nothing is known. */
  readonly until: string
  readonly why: string
  /** How many there were without a long break. */
  readonly looks?: number
}

/**
 * Preference with these workflows. Where nobody has answered at all, that stands beside it under a name of its own: mostly it is
 * our own network.
 */
const BLIND_PREF = 'blind_workflows'
const unanswered = (workflowId: string) => `${workflowId} unanswered`

const blind = (): Record<string, Blind> => JSON.parse(getAppPref(BLIND_PREF) ?? '{}')

const HOUR_MS = 3_600_000

const lasts = ({ since, until }: Pick<Blind, 'since' | 'until'>, atLeast: number): boolean =>
  Date.parse(until) - Date.parse(since) >= atLeast

/** Why a workflow hasn't been told for long what is new, if that is so. Two looks on either side of a weekend say nothing. */
export function whyBlind(workflowId: string): string | undefined {
  const { [workflowId]: refused, [unanswered(workflowId)]: silent } = blind()
  if (refused && lasts(refused, HOUR_MS)) return refused.why
  return silent && (silent.looks ?? 0) >= 30 && lasts(silent, 48 * HOUR_MS) ? silent.why : undefined
}

/** When the last look for a workflow has failed; 0 if it hasn't. */
export const lastLookInVain = (workflowId: string): number => {
  const { [workflowId]: refused, [unanswered(workflowId)]: silent } = blind()
  return Math.max(0, ...[refused, silent].map(each => (each ? Date.parse(each.until) : 0)))
}

/** Notes how a look has gone for these workflows: what it has failed of, or nothing. */
export function noteOutcomeOfLook(workflowIds: readonly string[], why?: string, isAnswered = true): void {
  const before = blind()
  const now = { ...before }
  const until = new Date().toISOString()
  for (const id of workflowIds) {
    const name = isAnswered ? id : unanswered(id)
    const { looks = 0, ...last } = before[name] ?? { since: until, until }
    const isBreak = lasts({ since: last.until, until }, 2 * HOUR_MS)
    // What had begun only minutes before a long break was a moment without network.
    const since = isBreak && !isAnswered && !lasts(last, HOUR_MS / 6) ? until : last.since
    if (why) now[name] = { since, until, why, looks: isBreak ? 1 : looks + 1 }
    else delete now[id]
    if (isAnswered) delete now[unanswered(id)]
  }
  if (JSON.stringify(now) !== JSON.stringify(before)) setAppPref(BLIND_PREF, JSON.stringify(now))
}

/** Says that a workflow watches a source. It is deleted when that ends. */
export interface Watch {
  readonly workflowId: string
  /** What is watched, and how its entries are told apart. If either changes, it is another source. */
  readonly source: string
  readonly beganAt: string
  /** When it was last asked for what is new. */
  readonly checkedAt: string
}

const watches = table<Watch>(
  'connector_watches',
  { workflowId: value(), source: value(), beganAt: value(), checkedAt: value() },
  'workflow_id',
)

export const getWatch = (workflowId: string, source: string): Watch | null =>
  watches.first('WHERE workflow_id = ? AND source = ?', [workflowId, source])

export const isWatching = (workflowId: string): boolean => watches.get(workflowId) !== null

/** Begins to watch a source. What is there already starts nothing. */
export function beginWatch(watch: Omit<Watch, 'beganAt'>, eventIds: readonly string[]): void {
  db.transaction(() => {
    for (const id of eventIds) markEventSeen(watch.workflowId, id)
    db.run('INSERT OR REPLACE INTO connector_watches VALUES (?, ?, ?, ?)', [
      watch.workflowId,
      watch.source,
      new Date().toISOString(),
      watch.checkedAt,
    ])
  })
}

export function noteChecked({ workflowId, source }: Watch, at: Date): void {
  db.run('UPDATE connector_watches SET checked_at = ? WHERE workflow_id = ? AND source = ?', [
    at.toISOString(),
    workflowId,
    source,
  ])
}

/** Ends the watches of a workflow or, if none is given, all that are no longer needed. */
export function endWatches(workflowId?: string): void {
  if (workflowId) {
    db.run('DELETE FROM connector_watches WHERE workflow_id = ?', [workflowId])
    noteOutcomeOfLook([workflowId])
  } else {
    db.run(
      `DELETE FROM connector_watches WHERE workflow_id NOT IN
         (SELECT id FROM workflows WHERE status = 'active' AND trigger_type = 'external_event')`,
    )
  }
}

/** An event starts its workflow once, however often the service tells of it. */
export function markEventSeen(workflowId: string, eventId: string): void {
  db.run(
    `INSERT INTO connector_seen_events (id, workflow_id, event_id, seen_at) VALUES (?, ?, ?, ?)
     ON CONFLICT (workflow_id, event_id) DO UPDATE SET seen_at = excluded.seen_at`,
    [randomUUID(), workflowId, eventId, new Date().toISOString()],
  )
}

/** Which of these events are new to the workflow. */
export const unseenAmong = (workflowId: string, eventIds: readonly string[]): Set<string> =>
  new Set(
    db
      .all<{ id: string }>(
        `SELECT value AS id FROM json_each(?2) WHERE NOT EXISTS
           (SELECT 1 FROM connector_seen_events WHERE workflow_id = ?1 AND event_id = value)`,
        [workflowId, JSON.stringify(eventIds)],
      )
      .map(({ id }) => id),
  )

export const isEventSeen = (workflowId: string, eventId: string): boolean =>
  db.get('SELECT 1 FROM connector_seen_events WHERE workflow_id = ? AND event_id = ?', [
    workflowId,
    eventId,
  ]) !== null

/** When the workflow has last seen an event; null if it never has. */
export const whenSeen = (workflowId: string, eventId: string): number | null => {
  const seen = db.get<{ at: string }>(
    'SELECT seen_at AS at FROM connector_seen_events WHERE workflow_id = ? AND event_id = ?',
    [workflowId, eventId],
  )
  return seen && Date.parse(seen.at)
}

/** Stands for something that a run has made, and of which only a number or its title is known. */
export const keyOfMade = (known: string): string => `made: ${known}`

/** Whether a run has made this within the last minutes. Soon, something else can stand in the same place. */
export const isMadeLately = (workflowId: string, known: string): boolean =>
  db.get('SELECT 1 FROM connector_seen_events WHERE workflow_id = ? AND event_id = ? AND seen_at > ?', [
    workflowId,
    keyOfMade(known),
    new Date(Date.now() - 10 * 60_000).toISOString(),
  ]) !== null
