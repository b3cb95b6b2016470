import type { Workflow } from '../../../../contract/index.ts'
import { HttpError } from '../../../frame/http/index.ts'
import {
  getSheetValues,
  listSheetNames,
  type Row,
  rangeOfSheet,
  withServiceToken,
} from '../../../services/connections/index.ts'
import {
  beginWatch,
  getSheetsTriggerSnapshot,
  getWatch,
  saveSheetsTriggerSnapshot,
} from '../store/triggers.ts'
import { type Occurrence, startRuns } from './occurrence.ts'

/** Starts a run for each row that a sheet has gained since the workflow began to watch it. */
export async function watchSheet(workflow: Workflow): Promise<void> {
  const { connectorAccountId, connectorConfig } = workflow
  const { spreadsheetId, sheetRange = '' } = connectorConfig ?? {}
  if (!spreadsheetId) return
  const source = JSON.stringify([connectorAccountId, spreadsheetId, sheetRange])
  const last = getWatch(workflow.id, source) && getSheetsTriggerSnapshot(workflow.id)

  const { range, rows } = await withServiceToken(connectorAccountId ?? '', token =>
    readSheet(token, spreadsheetId, sheetRange, last?.sheetRange),
  )
  const lastRowsJson = JSON.stringify(rows)
  if (last?.lastRowsJson === lastRowsJson) return
  if (last) {
    const lastRows: readonly Row[] = JSON.parse(last.lastRowsJson)
    const found = newRows(rows, lastRows).map(at => occurrenceOf(spreadsheetId, range, rows[at] ?? [], at))
    await startRuns(workflow, found)
  }
  const now = new Date().toISOString()
  const snapshot = { workflowId: workflow.id, spreadsheetId, sheetRange: range }
  saveSheetsTriggerSnapshot({ ...snapshot, lastRowCount: rows.length, lastRowsJson, lastCheckedAt: now })
  if (!last) beginWatch({ workflowId: workflow.id, source, checkedAt: now }, [])
}

interface Sheet {
  readonly range: string
  readonly rows: readonly Row[]
}

/** `known` is the range that was read the last time. Where the user names none, it is the first sheet. */
async function readSheet(token: string, id: string, named: string, known?: string): Promise<Sheet> {
  if (known) {
    try {
      return { range: known, rows: await getSheetValues(token, id, known) }
    } catch (error) {
      // The sheet may have been renamed, so its name is read again.
      if (!(error instanceof HttpError) || error.status !== 400) throw error
    }
  }
  const titles = await listSheetNames(token, id)
  const isTitle = titles.includes(named)
  const range =
    named && named !== 'Sheet1' && !isTitle ? named : rangeOfSheet(isTitle ? named : (titles[0] ?? ''))
  return { range, rows: await getSheetValues(token, id, range) }
}

/** The positions of new rows: those that were inserted, or else the last ones. */
function newRows(rows: readonly Row[], last: readonly Row[]): number[] {
  const more = Math.max(rows.length - last.length, 0)
  const isSame = (row: Row | undefined, other: Row | undefined) =>
    JSON.stringify(row) === JSON.stringify(other)
  const changed = last.findIndex((row, at) => !isSame(row, rows[at]))
  const isPutIn =
    changed >= 0 && last.slice(changed).every((row, at) => isSame(row, rows[changed + more + at]))
  const first = isPutIn ? changed : last.length
  return Array.from({ length: more }, (_, at) => first + at)
}

function occurrenceOf(spreadsheetId: string, range: string, row: Row, at: number): Occurrence {
  const data = JSON.stringify(row)
  return {
    id: `${spreadsheetId}:${at}:${data}`,
    context: [
      `New Sheets row detected in spreadsheet ${spreadsheetId} (range: ${range}):`,
      `Row ${at + 1}: ${row.join(' | ')}`,
      `Full row data: ${data}`,
    ].join('\n'),
    source: 'google_sheets',
    subject: `New row: ${row.slice(0, 3).join(', ')}`,
    fired: 'Sheets trigger fired',
    by: `for row ${at + 1}`,
  }
}
