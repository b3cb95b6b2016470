/*
 * Reads the latest task and workflow events and the open anomaly flags, and turns them into lines
 * for the chief's prompt. Gathering and formatting are separate steps: the feed holds up to 20
 * events, of which the text shows 5. Quoted text is marked with the agents it stems from, where
 * these are known.
 */
import type { AwarenessFeed } from '../../../../contract/index.ts'
import { markedAsWorkOf } from '../../../../contract/workOf.ts'
import { learnersOf } from '../../../frame/events/index.ts'
import { db } from '../../../frame/storage/index.ts'
import { firstPart, firstWords, localMinute } from '../../../frame/text/index.ts'
import { listAnomalyFlags } from '../../../records/trust/index.ts'

type Event = AwarenessFeed['workflowEvents'][number]

const TYPES = [
  'TaskCompleted',
  'TaskStarted',
  'runCompleted',
  'runIncomplete',
  'runFailed',
  'workflowStopped',
  'stepCompleted',
  'stepStarted',
]
const SHOWN = 5

/** What agents and workflows have done lately, and what somebody should look at. */
export function getAwarenessFeed(workspaceId: string): AwarenessFeed {
  // There is one placeholder for each type, so the parameters must keep this order: the workspace,
  // then the types. Events with the same timestamp are sorted by rowid, the higher one first.
  const events = db.all<Omit<Event, 'payload'> & { readonly payload: string }>(
    `SELECT id, type, payload, timestamp FROM app_events
     WHERE workspace_id = ? AND type IN (${TYPES.map(() => '?').join(', ')})
     ORDER BY timestamp DESC, rowid DESC LIMIT 20`,
    [workspaceId, ...TYPES],
  )
  return {
    workflowEvents: events.map(event => ({ ...event, payload: parsed(event.payload) })),
    anomalyFlags: listAnomalyFlags('open'),
  }
}

/**
 * Text that isn't JSON, and the JSON value null, become an empty object, since awarenessSection
 * takes fields out of the payload without a check.
 */
function parsed(payload: string): Event['payload'] {
  try {
    return JSON.parse(payload) ?? {}
  } catch {
    return {}
  }
}

export function awarenessSection({ workflowEvents, anomalyFlags }: AwarenessFeed): string[] {
  // The reason of a failure is left out, since it can contain the words of a service. In the list of events, the chief
  // reads it marked as such.
  const events = workflowEvents
    .slice(0, SHOWN)
    .map(({ timestamp, type, payload: { error, mark, ...payload } }) => {
      const learners = learnersOf(String(payload.workflow))
      // The payload is cut before it is marked, so the cut can't take away a part of the mark.
      const told = firstPart(JSON.stringify(payload), 120)
      return `[${localMinute(new Date(timestamp))}] ${type}${mark ? ` (${mark})` : ''}: ${learners ? markedAsWorkOf(learners, told) : told}`
    })
  const flags = anomalyFlags.slice(0, SHOWN).map(({ id, targetAgentId, flaggedEntry, reason }) => {
    const told = markedAsWorkOf(
      targetAgentId,
      `"${firstWords(flaggedEntry, 80)}" (${firstWords(reason, 60)})`,
    )
    return `- Agent ${targetAgentId}: ${told} — id ${id.slice(0, 8)}`
  })
  return [
    '## Live awareness feed',
    '### Recent events',
    ...(events.length > 0 ? events : ['No recent events.']),
    ...othersThan(workflowEvents),
    '',
    '### Open anomaly flags',
    ...(flags.length > 0 ? flags : ['None.']),
    ...othersThan(anomalyFlags),
  ]
}

/**
 * Five entries add nothing; with six, five are shown and this line tells that there are more.
 */
const othersThan = ({ length }: readonly unknown[]) =>
  length > SHOWN ? ['- … and more that are not listed'] : []
