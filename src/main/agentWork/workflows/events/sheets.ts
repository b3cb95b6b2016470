import type { Workflow } from '../../../../contract/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { HttpError } from '../../../frame/http/index.ts'
import { type Row, withServiceToken } from '../../../services/connections/index.ts'
import {
  beginWatch,
  getSheetsTriggerSnapshot,
  getWatch,
  saveSheetsTriggerSnapshot,
} from '../store/triggers.ts'
import { type Occurrence, startRuns } from './occurrence.ts'
import { keyOfRowPlace } from './own.ts'
import {
  type Begun,
  idOfRow,
  idOfRowStart,
  isFree,
  newRowTest,
  readSheet,
  rowsAddedSince,
  rowsAsJson,
  rowsOfRange,
} from './rows.ts'

const NOTHING = { added: [], typed: new Map<number, Begun>() }

/** A row with the time or a price of the day in it is never the same. */
const MOST_LOOKS = 3

/**
 * Starts a run for each row that a sheet has gained since the workflow began to watch it. A row with fewer cells than the
 * first one has to be the same at two looks, unless the user asks for this one. An empty one starts nothing.
 */
export async function watchSheet(workflow: Workflow, isAsked: boolean): Promise<void> {
  const { connectorAccountId, connectorConfig } = workflow
  const { spreadsheetId, sheetRange = '' } = connectorConfig ?? {}
  if (!spreadsheetId) return
  const source = JSON.stringify([connectorAccountId, spreadsheetId, sheetRange])
  const last = getWatch(workflow.id, source) && getSheetsTriggerSnapshot(workflow.id)

  const { range, rows, count } = await withServiceToken(connectorAccountId ?? '', token =>
    readSheet(token, spreadsheetId, sheetRange, last?.sheetRange),
  ).catch(explainMissing)
  if (last?.lastRowsJson === JSON.stringify(rows) && last.lastRowCount === count) return
  const [first = []] = rows
  const { added: more, typed: begun } = last ? rowsAddedSince(rows, last.lastRowsJson) : NOTHING
  // Where the sheet itself hasn't grown as much, entries can have moved to free rows.
  const isNew =
    last && count - last.lastRowCount < more.length ? newRowTest(rows, last.lastRowsJson) : () => true
  const added = more.filter(at => isFree(rows[at] ?? []) || isNew(rows[at] ?? []))
  const isWhole = (at: number) =>
    isAsked ||
    (rows[at]?.length ?? 0) >= first.length ||
    (begun.get(at)?.looks ?? 0) >= MOST_LOOKS ||
    JSON.stringify(rows[at]) === JSON.stringify(begun.get(at)?.typed)
  const found = [...new Set([...begun.keys(), ...added])].toSorted((one, other) => one - other)
  await startRuns(
    workflow,
    found
      .filter(at => isWhole(at) && !isFree(rows[at] ?? []))
      .map(at => occurrenceOf(spreadsheetId, range, rows[at] ?? [], at)),
  )
  const typed = new Map(
    found.filter(at => !isWhole(at)).map(at => [at, (begun.get(at)?.looks ?? 0) + 1] as const),
  )
  const now = new Date().toISOString()
  const snapshot = { workflowId: workflow.id, spreadsheetId, sheetRange: range }
  saveSheetsTriggerSnapshot({
    ...snapshot,
    lastRowCount: count,
    lastRowsJson: rowsAsJson(rows, typed),
    lastCheckedAt: now,
  })
  if (!last) beginWatch({ workflowId: workflow.id, source, checkedAt: now }, [])
}

function explainMissing(error: unknown): never {
  if (!(error instanceof HttpError) || error.status !== 404) throw error
  const why = 'The spreadsheet was deleted, or this account may not see it any more.'
  throw new ExplainedError(error.message, why, { cause: error })
}

function occurrenceOf(spreadsheetId: string, range: string, row: Row, at: number): Occurrence {
  const data = JSON.stringify(row)
  return {
    id: idOfRow(spreadsheetId, at, row),
    head: idOfRowStart(spreadsheetId, at, row),
    context: [
      `New Sheets row detected in spreadsheet ${spreadsheetId} (range: ${range}):`,
      `Row ${at + 1}: ${row.join(' | ')}`,
      `Full row data: ${data}`,
    ].join('\n'),
    source: 'google_sheets',
    subject: `New row: ${row.slice(0, 3).join(', ')}`,
    fired: 'Sheets trigger fired',
    place: keyOfRowPlace(spreadsheetId, rowsOfRange(range).title, rowsOfRange(range).from + at),
    by: `for row ${at + 1}`,
  }
}
