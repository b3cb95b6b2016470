import type { Workflow } from '../../../../contract/index.ts'
import { messageOf } from '../../../frame/errors/index.ts'
import { type Item, isFromUser, type Row, withServiceToken } from '../../../services/connections/index.ts'
import { type Change, overwritesWithoutAdding } from '../../serviceActions/index.ts'
import type { Rounds } from '../runs/endless.ts'
import type { Run } from '../runs/live.ts'
import { getWorkflowRun } from '../store/runs.ts'
import {
  getSheetsTriggerSnapshot,
  isEventSeen,
  keyOfMade,
  markEventSeen,
  whenSeen,
} from '../store/triggers.ts'
import { getWorkflow } from '../store/workflows.ts'
import { idOfRow, idOfRowStart, isFree, readSheet, rowsAddedSince, rowsOfRange } from './rows.ts'

export const idFieldOf = ({ connectorConfig }: Workflow): string => connectorConfig?.idField || 'id'

/** By event: the workflows whose runs have led to it. */
const makers = new Map<string, readonly string[]>()
const MOST = 10_000

export const workflowsBehindEvent = (eventId: string): readonly string[] => makers.get(eventId) ?? []

/** When workflows have begun with what may be their own after all. If it always was, they would never stop. */
export const doubtfulStarts: Rounds = new Map()

/**
 * Notes what a run has made in a service. Other workflows may start with it. Its own, and those that have led to this run,
 * have seen it already, or they would start themselves again for ever.
 */
export async function noteMade(
  { id: runId, workflowId, rounds }: Run,
  accountId: string,
  change: Change,
): Promise<void> {
  // The user has answered a question of this run, and sees what goes on.
  if (!rounds.has(workflowId)) doubtfulStarts.delete(workflowId)
  const led = [...new Set([workflowId, ...rounds.keys()])]
  const context = getWorkflowRun(runId)?.triggerContext ?? ''
  for (const workflow of led.flatMap(id => getWorkflow(id) ?? [])) {
    if (workflow.triggerType !== 'external_event') continue
    try {
      const isHere = workflow.connectorAccountId === accountId
      for (const id of await eventsOf(workflow, change, isHere, context)) markEventSeen(workflow.id, id)
    } catch (error) {
      console.warn(`[EventPoller] What “${workflow.name}” has made may start it again: ${messageOf(error)}`)
    }
  }
  if (makers.size > MOST) makers.clear()
  for (const id of [...idsIn(change, 'id'), ...rowsIn(change)]) makers.set(id, led)
}

/** Such an id is given to an order and to an invoice alike, so it is one of ours only if it comes at once. */
const isNumber = (id: string): boolean => /^\d{1,12}$/.test(id)

/** Stands for a row of a sheet, whatever it holds. */
export const keyOfRowPlace = (spreadsheetId: string, title: string, number: number): string =>
  `${spreadsheetId} ${title} ${number}`

const MOST_ROWS = 1000

/** The rows into which a change has written, by their places. */
function rowsIn({ input, answer }: Change): string[] {
  const written = writtenIn(answer)
  if (!written || typeof input.spreadsheetId !== 'string') return []
  const { spreadsheetId } = input
  const { title, from, to } = rowsOfRange(written)
  const count = Math.min(to - from + 1, MOST_ROWS)
  return Array.from({ length: count }, (_, at) => keyOfRowPlace(spreadsheetId, title, from + at))
}

/** Where Google's answer says that something was written. */
const writtenIn = (answer: unknown): string | undefined =>
  /"updatedRange\\*":\s*\\*"(.+?)\\*"/.exec(JSON.stringify(answer))?.[1]

/**
 * `isHere`: made where the workflow watches. Elsewhere, the same number or title is something else. `context`: what has started
 * the run.
 */
async function eventsOf(
  workflow: Workflow,
  change: Change,
  isHere: boolean,
  context: string,
): Promise<string[]> {
  const ids = idsIn(change, idFieldOf(workflow))
  const { spreadsheetId } = workflow.connectorConfig ?? {}
  if (spreadsheetId && textOf(change.input).includes(spreadsheetId)) {
    return ownRows(workflow, spreadsheetId, change)
  }
  const justMade = (known: string | undefined) => (isHere && known ? keyOfMade(known) : [])
  const subject = subjectIn(change.input)
  // Where it arrives, a mail has another id than where it was sent.
  const sent = subject ? addressesIn(headOf(change.input)).map(to => sentAs(subject, to)) : []
  // What was only changed can have the same title as the next one, such as “Contact form”. In doubt it is new, or the workflow
  // would start itself for ever.
  const isChanged =
    overwritesWithoutAdding(change.name) &&
    Object.values(change.input).some(each => isEventSeen(workflow.id, String(each)))
  const title = isChanged ? undefined : titleIn(change.input)
  const known = title && (ids.length > 0 ? besideNumber(title) : title)
  // A task for an enquiry often has its title, as the next enquiry has.
  const titled = justMade(known && context.includes(JSON.stringify(title)) ? doubtfulKeyOf(known) : known)
  if (ids.length > 0) {
    return [
      sent,
      ids.every(isNumber) ? titled : [],
      ids.flatMap(id => (isNumber(id) ? justMade(id) : id)),
    ].flat()
  }
  const toNobody = subject && sent.length === 0 ? sentAs(subject, '') : []
  return [sent, toNobody, titled].flat()
}

const titleIn = ({ title, summary, name }: Item): string | undefined =>
  [title, summary, name].find(each => typeof each === 'string')

/** Stands for a title where the service has told a number, too. */
const besideNumber = (title: string): string => `# ${title}`

/** Stands for a title that others give to new things, too. */
export const doubtfulKeyOf = (title: string): string => `? ${title}`

/**
 * What tells a list's entry as a run's own where its id isn't known. A number that the service has told can't be the id of an
 * entry whose id is none, so only the title is left.
 */
export function keysOfEntry(id: string, item: Item = {}): string[] {
  const title = titleIn(item)
  return [id, title ? [title, isNumber(id) ? [] : besideNumber(title)] : []].flat(2)
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value))

/** Stands for a mail that was sent to an address, where the service tells no id of it. */
const sentAs = (subject: string, to: string): string =>
  `sent: ${subject.trim().replace(/\s+/g, ' ')} → ${to.toLowerCase()}`

const TEXTS = /^(body|content|html|text)$/i

const headOf = (input: Item): string =>
  JSON.stringify(input, (name, value) => (TEXTS.test(name) ? undefined : value))

const addressesIn = (text: string): string[] => text.match(/[^\s"'<>(),;:\\]+@[^\s"'<>(),;:\\]+/g) ?? []

interface Mail {
  readonly subject: string
  readonly from: string
  readonly to: string
  readonly receivedAt: number
}

/** The longest time that a mail takes between two of the user's accounts. */
const ON_ITS_WAY_MS = 10 * 60_000

/**
 * Whether a run of the workflow has sent this mail, from any of the user's accounts. Others may write with the same subject, and
 * so may the user what the run has passed on to somebody else, or their website with its next enquiry.
 */
export function isSentByRun(workflowId: string, { subject, from, to, receivedAt }: Mail): boolean {
  // The clock here can be behind that of the service.
  const arrived = Math.min(receivedAt, Date.now())
  const isSent = (address: string) => {
    const sent = whenSeen(workflowId, sentAs(subject, address))
    return sent !== null && !(arrived > sent + ON_ITS_WAY_MS)
  }
  return ['', ...addressesIn(to)].some(isSent) && isFromUser(from)
}

const subjectIn = (input: Item): string | undefined => {
  const { subject = (input.message as Item | undefined)?.subject } = input
  return typeof subject === 'string' ? subject : undefined
}

/** The ids of what was made. What was there before has its id in the input, too, and can still be new to somebody. */
function idsIn({ input, answer }: Change, idField: string): string[] {
  const given = textOf(input)
  const found = (value: unknown): string[] => {
    if (typeof value !== 'object' || value === null) return []
    return Object.entries(value).flatMap(([name, inner]) => {
      if (typeof inner === 'object') return Array.isArray(inner) ? [] : found(inner)
      return name === idField || MADE.test(name) ? [String(inner)] : []
    })
  }
  const data = typeof answer === 'string' ? dataIn(answer) : answer
  const ids = typeof data === 'string' ? [...data.matchAll(NAMED)].map(([, id = '']) => id) : found(data)
  return ids.filter(id => !given.includes(JSON.stringify(id)))
}

function dataIn(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

const MADE = /^(id|key|number|(document|event|file|message|presentation|spreadsheet)_?id)$/i
/** An id in a sentence, such as “Created event with ID: 4f1b”. */
const NAMED = /(?:\bid\b\W{1,4}|#)([\w-]+)/gi

/** The rows that a change has added to a watched sheet, as they are read there. */
async function ownRows(workflow: Workflow, id: string, { input, answer }: Change): Promise<string[]> {
  const last = getSheetsTriggerSnapshot(workflow.id)
  if (!last) return []
  const { connectorAccountId, connectorConfig } = workflow
  const { range, rows } = await withServiceToken(connectorAccountId ?? '', token =>
    readSheet(token, id, connectorConfig?.sheetRange ?? '', last.sheetRange),
  )
  const written = writtenIn(answer)
  const watched = rowsOfRange(range)
  const isOwn = (row: Row, at: number) => {
    // Some servers don't say where they have written.
    if (!written) return row.every(cell => textOf(input).includes(String(cell)))
    const { title, from, to } = rowsOfRange(written)
    const number = watched.from + at
    return (!watched.title || title === watched.title) && number >= from && number <= to
  }
  const { added, typed } = rowsAddedSince(rows, last.lastRowsJson)
  // The run may have filled an empty row that waited for that.
  const filled = [...typed].filter(([, begun]) => isFree(begun.typed)).map(([at]) => at)
  return [...added, ...filled]
    .filter(at => isOwn(rows[at] ?? [], at))
    .flatMap(at => [idOfRow(id, at, rows[at] ?? []), keyOfMade(idOfRowStart(id, at, rows[at] ?? []))])
}
