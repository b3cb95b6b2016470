import type { Spreadsheet } from '../../../../contract/index.ts'
import { type Listed, readPages } from '../pagedLists.ts'
import { IN_ALL_DRIVES } from './files.ts'
import { googleApi } from './request.ts'

export type Row = readonly unknown[]

/**
 * How text is entered into cells. "USER_ENTERED" treats it like the user's own typing, so it runs formulas. Text from
 * anybody else must be "RAW".
 */
export type ValueInput = 'RAW' | 'USER_ENTERED'

const ask = googleApi('google-sheets')
const pathOf = (spreadsheetId: string) => `/v4/spreadsheets/${encodeURIComponent(spreadsheetId)}`
const valuesAt = (spreadsheetId: string, range: string) =>
  `${pathOf(spreadsheetId)}/values/${encodeURIComponent(range)}`

interface SpreadsheetPage {
  readonly files?: readonly Spreadsheet[]
  readonly nextPageToken?: string
}

/** The spreadsheets that were changed last, up to `most`. */
export async function listSpreadsheets(token: string, most = 50): Promise<Listed<Spreadsheet>> {
  const q = encodeURIComponent("mimeType='application/vnd.google-apps.spreadsheet' and trashed=false")
  const fields = 'nextPageToken,files(id,name,modifiedTime)'
  const where = `q=${q}&fields=${fields}&${new URLSearchParams(IN_ALL_DRIVES)}`
  const path = `/drive/v3/files?${where}&orderBy=modifiedTime+desc&pageSize=${Math.min(most, 100)}`
  const ofDrive = googleApi('google-apis')
  return readPages(most, async from => {
    const where = path + (from ? `&pageToken=${encodeURIComponent(from)}` : '')
    const { files = [], nextPageToken } = await ofDrive<SpreadsheetPage>('listSpreadsheets', token, where)
    return { entries: files, next: nextPageToken }
  })
}

interface Sheets {
  readonly sheets?: readonly { readonly properties?: { readonly title?: string } }[]
}

export async function listSheetNames(token: string, spreadsheetId: string): Promise<string[]> {
  const path = `${pathOf(spreadsheetId)}?fields=sheets.properties.title`
  const { sheets = [] } = await ask<Sheets>('listSheetNames', token, path)
  return sheets.flatMap(({ properties }) => properties?.title || [])
}

/** The range of a whole sheet. Without quotes, a sheet called "Q1" would be read as a cell. */
export const rangeOfSheet = (title: string): string => `'${title.replaceAll("'", "''")}'`

export async function getSheetValues(
  token: string,
  spreadsheetId: string,
  range: string,
): Promise<readonly Row[]> {
  const where = valuesAt(spreadsheetId, range)
  return (await ask<Entries>('getSheetValues', token, where)).values ?? []
}

const AS_ENTERED = { valueRenderOption: 'FORMULA', dateTimeRenderOption: 'FORMATTED_STRING' }

/**
 * The cells of a range, with the range as Google writes it. As they were entered, they have a formula and not what it comes to.
 */
export async function getSheetEntries(
  token: string,
  spreadsheetId: string,
  wanted: string,
  asEntered = true,
) {
  const how = asEntered ? `?${new URLSearchParams(AS_ENTERED)}` : ''
  const where = valuesAt(spreadsheetId, wanted) + how
  const { range = wanted, values = [] } = await ask<Entries>('getSheetEntries', token, where)
  return { range, values }
}

interface Entries {
  readonly range?: string
  readonly values?: readonly Row[]
}

interface Grid {
  readonly valueRanges?: readonly {
    readonly valueRange?: Entries
  }[]
}

/** The cells of a range that is given by numbers, and the range as people write it. */
export async function readGrid(token: string, spreadsheetId: string, gridRange: object, asEntered = false) {
  const where = `${pathOf(spreadsheetId)}/values:batchGetByDataFilter`
  const asked = { dataFilters: [{ gridRange }], ...(asEntered && AS_ENTERED) }
  const { valueRanges } = await ask<Grid>('readGrid', token, where, asked)
  const { range = '', values = [] } = valueRanges?.[0]?.valueRange ?? {}
  return { range, values }
}

/** Adds rows below a table. What stands there, such as its totals, moves down. */
export const appendToSheet = (
  token: string,
  spreadsheetId: string,
  range: string,
  values: readonly Row[],
  input: ValueInput = 'RAW',
): Promise<unknown> =>
  ask(
    'appendToSheet',
    token,
    `${valuesAt(spreadsheetId, range)}:append?valueInputOption=${input}&insertDataOption=INSERT_ROWS`,
    { values },
  )

/** Writes values into a range, over those that are there. */
export const updateSheetValues = (
  token: string,
  spreadsheetId: string,
  range: string,
  values: readonly Row[],
  input: ValueInput = 'RAW',
): Promise<unknown> =>
  ask(
    'updateSheetValues',
    token,
    `${valuesAt(spreadsheetId, range)}?valueInputOption=${input}`,
    { values },
    'PUT',
  )

/** Takes whole rows or columns out of a sheet. Those behind them move up. */
export const deleteLines = (token: string, spreadsheetId: string, range: object): Promise<unknown> =>
  ask('deleteLines', token, `${pathOf(spreadsheetId)}:batchUpdate`, {
    requests: [{ deleteDimension: { range } }],
  })

export const clearSheetValues = (token: string, spreadsheetId: string, range: string): Promise<unknown> =>
  ask('clearSheetValues', token, `${valuesAt(spreadsheetId, range)}:clear`, {})

export const getSpreadsheet = (token: string, spreadsheetId: string): Promise<unknown> =>
  ask('getSpreadsheet', token, pathOf(spreadsheetId))

/** Creates a spreadsheet. Answers its id, and the address at which the user edits it. */
export async function createSpreadsheet(token: string, title: string): Promise<{ id: string; url: string }> {
  const { spreadsheetId, spreadsheetUrl } = await ask<{ spreadsheetId: string; spreadsheetUrl: string }>(
    'createSpreadsheet',
    token,
    '/v4/spreadsheets',
    { properties: { title } },
  )
  return { id: spreadsheetId, url: spreadsheetUrl }
}
