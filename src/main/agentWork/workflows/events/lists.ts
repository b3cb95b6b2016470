import type { Workflow } from '../../../../contract/index.ts'
import type { Item } from '../../../services/connections/index.ts'
import { beginWatch, getWatch, markEventSeen, noteChecked, unseenAmong } from '../store/triggers.ts'
import { startRuns } from './occurrence.ts'

/**
 * Each look begins this much earlier than the last one has ended. Clocks differ, and services list some things late.
 */
const MARGIN_MS = 10 * 60_000
/** How far back a service is asked at most. */
const LONGEST_MS = 14 * 24 * 60 * 60_000

/** A list of things in a connected service, as one workflow watches it. */
export interface WatchedList {
  readonly workflow: Workflow
  /** The tool or capability that lists the things, and the product to which it belongs. */
  readonly name: string
  readonly productId: string
  /** The beginning of the log's line. */
  readonly fired: string
}

const idFieldOf = ({ connectorConfig }: Workflow) => connectorConfig?.idField || 'id'

/** Identifies a list. If one of these values changes, it is another list. */
const sourceOf = ({ workflow, productId, name }: WatchedList) =>
  JSON.stringify([workflow.connectorAccountId, productId, name, idFieldOf(workflow)])

/** The time from which the service is asked for new things. */
export function newSince(list: WatchedList): Date {
  const watch = getWatch(list.workflow.id, sourceOf(list))
  const checkedAt = watch ? Date.parse(watch.checkedAt) : Date.now()
  return new Date(Math.max(checkedAt - MARGIN_MS, Date.now() - LONGEST_MS))
}

/** Starts runs for what is new. What the list held when the workflow began to watch it starts nothing. */
export async function startForNew(list: WatchedList, items: readonly Item[], checkedAt: Date): Promise<void> {
  const { workflow, name, fired } = list
  const source = sourceOf(list)
  const idField = idFieldOf(workflow)
  const byId = new Map(
    items.filter(item => item[idField] != null).map(item => [String(item[idField]), item] as const),
  )
  const ids = [...byId.keys()]
  const watch = getWatch(workflow.id, source)
  if (!watch) {
    beginWatch({ workflowId: workflow.id, source, checkedAt: checkedAt.toISOString() }, ids)
    return
  }
  const unseen = unseenAmong(workflow.id, ids)
  // If the service only lists the newest things, an old one appears at the end when another is removed. It isn't new.
  const lastSeen = ids.findLastIndex(id => !unseen.has(id))
  const end = new Set(lastSeen < 0 ? [] : ids.slice(lastSeen + 1))
  const isMovedUp = (id: string) => end.has(id) && bornAt(byId.get(id)) < Date.parse(watch.beganAt)
  const { true: movedUp = [], false: found = [] } = Object.groupBy(unseen, id => String(isMovedUp(id)))
  for (const id of movedUp) markEventSeen(workflow.id, id)
  await startRuns(
    workflow,
    found.map(id => ({
      id,
      context: `New ${name} event:\n${JSON.stringify(byId.get(id), null, 2)}`,
      source: name,
      subject: `${name}: ${id}`,
      fired,
      by: `via ${name} id=${id}`,
    })),
  )
  // The time isn't stored at each look, which the margin makes up for.
  if (checkedAt.getTime() - Date.parse(watch.checkedAt) > MARGIN_MS / 2) noteChecked(watch, checkedAt)
}

const BORN = /^(created?|received)_?(at|on|time|date|datetime)?$/i

/** When something was created, if it says so. */
function bornAt(item: Item = {}): number {
  const [, born] = Object.entries(item).find(([name]) => BORN.test(name)) ?? []
  // Some services count in seconds.
  return typeof born === 'number' ? born * (born < 1e11 ? 1000 : 1) : Date.parse(String(born))
}
