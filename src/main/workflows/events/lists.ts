import type { Workflow } from '../../../contract/index.ts'
import type { Item } from '../../connections/index.ts'
import { beginWatch, getWatch, markEventSeen, noteChecked, unseenAmong } from '../store/triggers.ts'
import { startRuns } from './occurrence.ts'

/** Clocks differ, and some things are listed a while after they have happened. */
const MARGIN_MS = 10 * 60_000
/** Services don't tell what was new longer ago. */
const LONGEST_MS = 14 * 24 * 60 * 60_000

/** A list of things in a connected service, as one workflow watches it. */
export interface WatchedList {
  readonly workflow: Workflow
  /** The tool or capability that lists them, and where that belongs to. */
  readonly name: string
  readonly productId: string
  /** For the log. */
  readonly fired: string
}

const idFieldOf = ({ connectorConfig }: Workflow) => connectorConfig?.idField || 'id'

/** Whatever makes it another list. */
const sourceOf = ({ workflow, productId, name }: WatchedList) =>
  JSON.stringify([workflow.connectorAccountId, productId, name, idFieldOf(workflow)])

/** From when on the service is asked for what is new. */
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
  // Where only the newest are listed, one that goes makes room for an old one at the end.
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
  // The margin makes up for what isn't written at each look.
  if (checkedAt.getTime() - Date.parse(watch.checkedAt) > MARGIN_MS / 2) noteChecked(watch, checkedAt)
}

const BORN = /^(created?|received)_?(at|on|time|date|datetime)?$/i

/** When a thing came into being, as far as it says so. */
function bornAt(item: Item = {}): number {
  const [, born] = Object.entries(item).find(([name]) => BORN.test(name)) ?? []
  // Some count in seconds.
  return typeof born === 'number' ? born * (born < 1e11 ? 1000 : 1) : Date.parse(String(born))
}
