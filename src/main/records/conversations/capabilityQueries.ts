import { randomUUID } from 'node:crypto'
import { db } from '../../frame/storage/index.ts'

const SHOWN_TITLES = 10

export interface CapabilityQuerySummary {
  readonly totalQueries: number
  /** The most frequent ones, each with its count. */
  readonly topRecordTitles: readonly string[]
}

/** Notes which capability the chief has used. The user's words would outlive their conversation, so they stay out. */
export function noteCapabilityUse(
  workspaceId: string,
  chiefAgentId: string,
  id: string,
  title: string,
): void {
  db.run(
    `INSERT INTO capability_query_log
       (id, workspace_id, chief_agent_id, user_request, query_intent, top_record_ids, top_record_titles, timestamp)
     VALUES (?, ?, ?, '', ?, ?, ?, ?)`,
    [
      randomUUID(),
      workspaceId,
      chiefAgentId,
      id,
      JSON.stringify([id]),
      JSON.stringify([title]),
      new Date().toISOString(),
    ],
  )
}

/** What the chief looked for among its capabilities since the given time. */
export function getCapabilityQuerySummary(workspaceId: string, sinceISO: string): CapabilityQuerySummary {
  const queries = db.all<{ titles: string }>(
    `SELECT top_record_titles AS titles FROM capability_query_log
     WHERE workspace_id = ? AND timestamp >= ? ORDER BY timestamp, rowid`,
    [workspaceId, sinceISO],
  )
  const counts = new Map<string, number>()
  for (const title of queries.flatMap(query => JSON.parse(query.titles) as string[])) {
    counts.set(title, (counts.get(title) ?? 0) + 1)
  }
  const mostFrequent = [...counts].sort(([, a], [, b]) => b - a).slice(0, SHOWN_TITLES)
  return {
    totalQueries: queries.length,
    topRecordTitles: mostFrequent.map(([title, count]) => `${title} (×${count})`),
  }
}
