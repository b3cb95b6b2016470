import type { Workflow } from '../../../../contract/index.ts'
import { type Row, withServiceToken } from '../../../services/connections/index.ts'
import {
  beginWatch,
  getSheetsTriggerSnapshot,
  getWatch,
  saveSheetsTriggerSnapshot,
} from '../store/triggers.ts'
import { type Occurrence, startRuns } from './occurrence.ts'
import { idOfRow, newRows, readSheet } from './rows.ts'

/** By workflow: the rows that somebody may still have been typing at the last look. */
const unfinished = new Map<string, readonly string[]>()

/**
 * Starts a run for each row that a sheet has gained since the workflow began to watch it. A row with fewer cells than the
 * first one has to be the same at two looks, unless the user asks for this one.
 */
export async function watchSheet(workflow: Workflow, isAsked: boolean): Promise<void> {
  const { connectorAccountId, connectorConfig } = workflow
  const { spreadsheetId, sheetRange = '' } = connectorConfig ?? {}
  if (!spreadsheetId) return
  const source = JSON.stringify([connectorAccountId, spreadsheetId, sheetRange])
  const last = getWatch(workflow.id, source) && getSheetsTriggerSnapshot(workflow.id)

  const { range, rows } = await withServiceToken(connectorAccountId ?? '', token =>
    readSheet(token, spreadsheetId, sheetRange, last?.sheetRange),
  )
  if (last?.lastRowsJson === JSON.stringify(rows)) return
  const [first = []] = rows
  const isShort = (at: number) => (rows[at]?.length ?? 0) < first.length
  const idOf = (at: number) => idOfRow(spreadsheetId, at, rows[at] ?? [])
  const found = last ? newRows(rows, JSON.parse(last.lastRowsJson)) : []
  const before = unfinished.get(workflow.id) ?? []
  const typed = isAsked ? [] : found.filter(at => isShort(at) && !before.includes(idOf(at)))
  unfinished.set(workflow.id, typed.map(idOf))
  const whole = found.filter(at => !typed.includes(at))
  await startRuns(
    workflow,
    whole.map(at => occurrenceOf(spreadsheetId, range, rows[at] ?? [], at)),
  )
  const known = rows.filter((_, at) => !typed.includes(at))
  const now = new Date().toISOString()
  const snapshot = { workflowId: workflow.id, spreadsheetId, sheetRange: range }
  saveSheetsTriggerSnapshot({
    ...snapshot,
    lastRowCount: known.length,
    lastRowsJson: JSON.stringify(known),
    lastCheckedAt: now,
  })
  if (!last) beginWatch({ workflowId: workflow.id, source, checkedAt: now }, [])
}

function occurrenceOf(spreadsheetId: string, range: string, row: Row, at: number): Occurrence {
  const data = JSON.stringify(row)
  return {
    id: idOfRow(spreadsheetId, at, row),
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
