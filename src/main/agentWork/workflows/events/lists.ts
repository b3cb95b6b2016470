import type { Workflow } from '../../../../contract/index.ts'
import type { Item } from '../../../services/connections/index.ts'
import { untilChangesAreReported } from '../../serviceActions/index.ts'
import {
  beginWatch,
  getWatch,
  isEventSeen,
  isMadeLately,
  keyOfMade,
  markEventSeen,
  noteChecked,
  unseenAmong,
  type Watch,
  whenSeen,
} from '../store/triggers.ts'
import { startRuns } from './occurrence.ts'
import { doubtfulKeyOf, idFieldOf, isSentByRun, keysOfEntry } from './own.ts'

/**
 * Each look begins this much earlier than the last one has ended. Clocks differ, and services list some things late.
 */
export const MARGIN_MS = 10 * 60_000
/** How far back a service is asked at most. */
export const LONGEST_MS = 14 * 24 * 60 * 60_000

/** A list of things in a connected service, as one workflow watches it. */
export interface WatchedList {
  readonly workflow: Workflow
  /** The tool or capability that lists the things, and the product to which it belongs. */
  readonly name: string
  readonly productId: string
  /** The beginning of the log's line. */
  readonly fired: string
  /** Where the list stands in the answer, if earlier versions saw no entry there. Else all of it would be new to them. */
  readonly within?: readonly string[]
  /** An entry as the run reads it. Without this, it does so as the service has given it. */
  readonly told?: (item: unknown) => unknown
}

/** Identifies a list. If one of these values changes, it is another list. */
const sourceOf = ({ workflow, productId, name, within = [] }: WatchedList) =>
  JSON.stringify([
    workflow.connectorAccountId,
    productId,
    name,
    idFieldOf(workflow),
    ...[workflow.connectorConfig?.listField ?? []].flat(),
    ...within,
  ])

/** Whether a watch began in the future: the clock was ahead then, or is behind now. Such a watch begins anew. */
const isAhead = ({ beganAt }: Watch) => Date.parse(beganAt) - MARGIN_MS > Date.now()

/** The time from which the service is asked for new things. */
export function timeToAskFrom(list: WatchedList): Date {
  const last = getWatch(list.workflow.id, sourceOf(list))
  const watch = last && isAhead(last) ? null : last
  // The clock can have been ahead at the last look, or be behind now. What is older than the watch is never new.
  const checkedAt = Math.min(watch ? Date.parse(watch.checkedAt) : Infinity, Date.now())
  const from = Math.max(checkedAt, watch ? Date.parse(watch.beganAt) : 0)
  return new Date(Math.max(from - MARGIN_MS, Date.now() - LONGEST_MS))
}

/** Starts runs for what is new. What the list held when the workflow began to watch it starts nothing. */
export async function startRunsForNew(
  list: WatchedList,
  items: readonly Item[],
  checkedAt: Date,
): Promise<void> {
  const { workflow, name, fired, told = item => item } = list
  const source = sourceOf(list)
  const idField = idFieldOf(workflow)
  const byId = new Map(
    items.filter(item => item[idField] != null).map(item => [String(item[idField]), item] as const),
  )
  const ids = [...byId.keys()]
  const watch = getWatch(workflow.id, source)
  if (!watch || isAhead(watch)) {
    // What has come since a watch began is found at the next look.
    const old = watch ? ids.filter(id => bornAt(byId.get(id)) <= Date.parse(watch.beganAt)) : ids
    beginWatch({ workflowId: workflow.id, source, checkedAt: checkedAt.toISOString() }, old)
    return
  }
  const unseen = unseenAmong(workflow.id, ids)
  // A run may just be making one of them.
  if (unseen.size > 0) await untilChangesAreReported()
  // If the service only lists the newest things, an old one appears at the end when another is removed. It isn't new.
  const lastSeen = ids.findLastIndex(id => !unseen.has(id))
  const end = new Set(lastSeen < 0 ? [] : ids.slice(lastSeen + 1))
  const isOld = (id: string) => {
    const item = byId.get(id)
    const isMovedUp = end.has(id) && bornAt(item) < Date.parse(watch.beganAt)
    const isOwn =
      isSentByRun(workflow.id, mailIn(item)) ||
      keysOfEntry(id, item).some(known => isJustMade(watch, known, item))
    // Google lists a date of a series by itself once it was moved or answered.
    const series = String(item?.recurringEventId)
    const isOfSeries = byId.has(series) || isEventSeen(workflow.id, series)
    return isMovedUp || isOnlyChanged(list, item, watch) || isOfSeries || isOwn
  }
  const { true: old = [], false: found = [] } = Object.groupBy(unseen, id => String(isOld(id)))
  for (const id of old) markEventSeen(workflow.id, id)
  await startRuns(
    workflow,
    found.map(id => ({
      id,
      context: `New ${name} event:\n${JSON.stringify(told(byId.get(id)), null, 2)}`,
      source: name,
      subject: `${name}: ${id}`,
      fired,
      by: `via ${name} id=${id}`,
      mayBeOwn: keysOfEntry(id, byId.get(id))
        .flatMap(known => [known, doubtfulKeyOf(known)])
        .some(known => isMadeLately(workflow.id, known)),
    })),
  )
  noteChecked(watch, checkedAt)
}

/**
 * Google lists each date that somebody has changed, answered or deleted. Those that were added shortly before the workflow
 * began to watch stood in its first list.
 */
const isOnlyChanged = ({ name }: WatchedList, item: Item = {}, { beganAt }: Watch): boolean =>
  name === 'events.list' && (item.status === 'cancelled' || bornAt(item) < Date.parse(beganAt) - MARGIN_MS)

/**
 * Whether a run has made this, of which only its number or title is known. What came much later is somebody else's, and so is what
 * the last look hasn't found, unless it was created just then: an invoice can have the number of an order.
 */
function isJustMade({ workflowId, checkedAt }: Watch, known: string, item?: Item): boolean {
  const made = whenSeen(workflowId, keyOfMade(known))
  if (made === null) return false
  // The service's clock can be ahead, and its times can lack their zone.
  const later = Math.min(bornAt(item), Date.now()) - made
  if (made > Date.parse(checkedAt)) return !(later > MARGIN_MS)
  if (Date.now() - made < MARGIN_MS) return later <= 0 && later > -MARGIN_MS
  // What is listed hours late, such as an order once it is paid, has to be made at that very time.
  return later <= 0 && later > -60_000 && hasZone(item)
}

/** A mail as Microsoft lists it. */
const mailIn = (item: Item = {}) => ({
  subject: String(item.subject),
  from: String(Object(item.from).emailAddress?.address),
  to: JSON.stringify(item.toRecipients ?? ''),
  receivedAt: bornAt(item),
})

const BORN = /^(created?|received)_?(at|on|time|date|datetime)?$/i

/** Whether it is sure when something was created. Without its zone, a time can be hours off. */
const hasZone = (item: Item = {}) =>
  Object.entries(item).some(
    ([name, born]) => BORN.test(name) && /^[\d.]+$|:\d\d.*(Z|GMT|UTC|[+-]\d\d(:?\d\d)?)$/.test(String(born)),
  )

/** When something was created, if it says so. */
function bornAt(item: Item = {}): number {
  const [, born] = Object.entries(item).find(([name]) => BORN.test(name)) ?? []
  // Google writes the year 0 where it doesn't know.
  if (/^0000-/.test(String(born))) return NaN
  // Some services count in seconds.
  return typeof born === 'number' ? born * (born < 1e11 ? 1000 : 1) : Date.parse(String(born))
}
