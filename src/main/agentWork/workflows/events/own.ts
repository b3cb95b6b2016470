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

// A workflow mustn't start with what its own runs have made, or it would never stop. What a run makes is therefore
// noted as seen by its workflow, under the same ids by which the poller will find it. Where a service tells no id, a
// key stands for it: a text made of what is known, such as a title.

/** By event: the workflows whose runs have led to it. */
const workflowsByEvent = new Map<string, readonly string[]>()
const MOST_EVENTS = 10_000

export const workflowsBehindEvent = (eventId: string): readonly string[] =>
  workflowsByEvent.get(eventId) ?? []

/**
 * When workflows have begun with what may or may not have been their own. If they do so again and again, it was, and
 * they are ended.
 */
export const doubtfulStarts: Rounds = new Map()

/**
 * Notes what a run has made in a service. For its own workflow, and for those whose runs have led to this one, it
 * counts as seen. Any other may start with it.
 */
export async function noteMade(
  { id: runId, workflowId, rounds }: Run,
  accountId: string,
  change: Change,
): Promise<void> {
  // A run that has asked the user forgets its rounds. They see what goes on, so nothing starts itself unnoticed.
  if (!rounds.has(workflowId)) doubtfulStarts.delete(workflowId)
  const workflowsBehindRun = [...new Set([workflowId, ...rounds.keys()])]
  const context = getWorkflowRun(runId)?.triggerContext ?? ''
  for (const workflow of workflowsBehindRun.flatMap(id => getWorkflow(id) ?? [])) {
    if (workflow.triggerType !== 'external_event') continue
    try {
      const isHere = workflow.connectorAccountId === accountId
      for (const id of await keysOfMade(workflow, change, isHere, context)) markEventSeen(workflow.id, id)
    } catch (error) {
      console.warn(`[EventPoller] What “${workflow.name}” has made may start it again: ${messageOf(error)}`)
    }
  }
  if (workflowsByEvent.size > MOST_EVENTS) workflowsByEvent.clear()
  for (const id of [...idsOfMade(change, 'id'), ...keysOfWrittenRows(change)])
    workflowsByEvent.set(id, workflowsBehindRun)
}

/** Whether an id is a mere number. Order 17 and invoice 17 both have it, so it means the run's own for minutes only. */
const isNumber = (id: string): boolean => /^\d{1,12}$/.test(id)

/** The key of a row of a sheet, whatever it holds. */
export const keyOfRowPlace = (spreadsheetId: string, title: string, number: number): string =>
  `${spreadsheetId} ${title} ${number}`

const MOST_ROWS = 1000

/** The rows into which a change has written, by their places. */
function keysOfWrittenRows({ input, answer }: Change): string[] {
  const written = writtenRangeIn(answer)
  if (!written || typeof input.spreadsheetId !== 'string') return []
  const { spreadsheetId } = input
  const { title, from, to } = rowsOfRange(written)
  const count = Math.min(to - from + 1, MOST_ROWS)
  return Array.from({ length: count }, (_, at) => keyOfRowPlace(spreadsheetId, title, from + at))
}

/** Where Google's answer says that something was written. */
const writtenRangeIn = (answer: unknown): string | undefined =>
  /"updatedRange\\*":\s*\\*"(.+?)\\*"/.exec(JSON.stringify(answer))?.[1]

/**
 * The ids and keys by which a workflow would find what a change has made. `isHere`: it was made in the account that the
 * workflow watches; elsewhere, the same number or title is something else. `context`: what has started the run.
 */
async function keysOfMade(
  workflow: Workflow,
  change: Change,
  isHere: boolean,
  context: string,
): Promise<string[]> {
  const ids = idsOfMade(change, idFieldOf(workflow))
  const { spreadsheetId } = workflow.connectorConfig ?? {}
  if (spreadsheetId && textOf(change.input).includes(spreadsheetId)) {
    return keysOfOwnRows(workflow, spreadsheetId, change)
  }
  const keyIfMadeHere = (known: string | undefined) => (isHere && known ? keyOfMade(known) : [])
  const subject = subjectIn(change.input)
  // Where it arrives, a mail has another id than where it was sent.
  const sentKeys = subject
    ? addressesIn(textWithoutContent(change.input)).map(to => keyOfSentMail(subject, to))
    : []
  // What was only changed is seen already. Its title isn't noted: the next new entry can have the same, such as
  // “Contact form”. Where that isn't certain, it counts as made, or the workflow would start itself for ever.
  const isOnlyChanged =
    overwritesWithoutAdding(change.name) &&
    Object.values(change.input).some(each => isEventSeen(workflow.id, String(each)))
  const title = isOnlyChanged ? undefined : titleIn(change.input)
  const titleKey = title && (ids.length > 0 ? keyBesideNumber(title) : title)
  // A run that an enquiry has started often makes a task with its title, which the next enquiry can have, too.
  const madeTitleKey = keyIfMadeHere(
    titleKey && context.includes(JSON.stringify(title)) ? doubtfulKeyOf(titleKey) : titleKey,
  )
  if (ids.length > 0) {
    return [
      sentKeys,
      ids.every(isNumber) ? madeTitleKey : [],
      ids.flatMap(id => (isNumber(id) ? keyIfMadeHere(id) : id)),
    ].flat()
  }
  const toNobody = subject && sentKeys.length === 0 ? keyOfSentMail(subject, '') : []
  return [sentKeys, toNobody, madeTitleKey].flat()
}

const titleIn = ({ title, summary, name }: Item): string | undefined =>
  [title, summary, name].find(each => typeof each === 'string')

/** The key of a title where the service has told a number as well. */
const keyBesideNumber = (title: string): string => `# ${title}`

/** The key of a title, or of another key, that something new from others may have as well. */
export const doubtfulKeyOf = (title: string): string => `? ${title}`

/**
 * All keys under which a run may have noted an entry of a list as its own. Where the service had told the run a number,
 * and this entry's id is none, only the title is left to compare.
 */
export function keysOfEntry(id: string, item: Item = {}): string[] {
  const title = titleIn(item)
  return [id, title ? [title, isNumber(id) ? [] : keyBesideNumber(title)] : []].flat(2)
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value))

/** The key of a mail that was sent to an address. Where it arrives, it has another id. */
const keyOfSentMail = (subject: string, to: string): string =>
  `sent: ${subject.trim().replace(/\s+/g, ' ')} → ${to.toLowerCase()}`

const CONTENT_FIELD = /^(body|content|html|text)$/i

const textWithoutContent = (input: Item): string =>
  JSON.stringify(input, (name, value) => (CONTENT_FIELD.test(name) ? undefined : value))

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
    const sent = whenSeen(workflowId, keyOfSentMail(subject, address))
    return sent !== null && !(arrived > sent + ON_ITS_WAY_MS)
  }
  return ['', ...addressesIn(to)].some(isSent) && isFromUser(from)
}

const subjectIn = (input: Item): string | undefined => {
  const { subject = (input.message as Item | undefined)?.subject } = input
  return typeof subject === 'string' ? subject : undefined
}

/** The ids in a service's answer that the request didn't name: those of what was made, and not only changed. */
function idsOfMade({ input, answer }: Change, idField: string): string[] {
  const inputText = textOf(input)
  const idsWithin = (value: unknown): string[] => {
    if (typeof value !== 'object' || value === null) return []
    return Object.entries(value).flatMap(([name, inner]) => {
      if (typeof inner === 'object') return Array.isArray(inner) ? [] : idsWithin(inner)
      return name === idField || ID_FIELD.test(name) ? [String(inner)] : []
    })
  }
  const data = typeof answer === 'string' ? parsedIfJson(answer) : answer
  const ids =
    typeof data === 'string' ? [...data.matchAll(ID_IN_SENTENCE)].map(([, id = '']) => id) : idsWithin(data)
  return ids.filter(id => !inputText.includes(JSON.stringify(id)))
}

function parsedIfJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

const ID_FIELD = /^(id|key|number|(document|event|file|message|presentation|spreadsheet)_?id)$/i
/** An id in a sentence, such as “Created event with ID: 4f1b”. */
const ID_IN_SENTENCE = /(?:\bid\b\W{1,4}|#)([\w-]+)/gi

/** The rows that a change has added to a watched sheet, as they are read there. */
async function keysOfOwnRows(workflow: Workflow, id: string, { input, answer }: Change): Promise<string[]> {
  const last = getSheetsTriggerSnapshot(workflow.id)
  if (!last) return []
  const { connectorAccountId, connectorConfig } = workflow
  const { range, rows } = await withServiceToken(connectorAccountId ?? '', token =>
    readSheet(token, id, connectorConfig?.sheetRange ?? '', last.sheetRange),
  )
  const written = writtenRangeIn(answer)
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
