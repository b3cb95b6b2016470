import { ExplainedError } from '../../../frame/errors/index.ts'
import {
  appendToSheet,
  clearSheetValues,
  createSpreadsheet,
  deleteLines,
  getSheetEntries,
  getSheetValues,
  getSpreadsheet,
  listSpreadsheets,
  type Row,
  rangeOfSheet,
  toldAs,
  updateSheetValues,
  type ValueInput,
  whenNotTooSoon,
} from '../../../services/connections/index.ts'
import type { Input } from '../action.ts'
import type { Job } from '../job.ts'
import { withFileIds } from './byName.ts'
import { nameForUnnamed, rowsAt } from './called.ts'
import {
  HOW_MANY,
  howManyToRead,
  type Operation,
  type Prepared,
  type Service,
  textFieldsSchema,
  textOfField,
  titleInRequest,
} from './operation.ts'

const SPREADSHEET = { spreadsheetId: 'Title of the spreadsheet, its address or its id' }
const RANGE = { range: "Such as 'Sales'!A2:C10. The whole first sheet when absent" }
const SHEET = { range: "The sheet, such as 'Sales'. Left out only where there is a single one" }
/** What overwrites has to name its cells. */
const CELLS = { range: "Exactly the cells that change, such as 'Sales'!B3 or B3:C4" }

/** The fields with one for rows as well. */
const withRows = (schema: Operation['inputSchema']): Operation['inputSchema'] => ({
  ...schema,
  properties: {
    ...(schema.properties as object),
    values: {
      type: 'array',
      items: { type: 'array', items: {} },
      description:
        'Rows, each a list of texts or numbers in the order of the columns. Give every number as a JSON number, 12.5 and not "12.5": a text counts as typed, and can become a date',
    },
  },
  required: [...(schema.required as string[]), 'values'],
})

interface Titled {
  readonly properties?: { readonly title?: string; readonly sheetId?: number }
}

interface Whole extends Titled {
  readonly sheets?: readonly Titled[]
  /** Parts of its sheets to which the user has given names. */
  readonly namedRanges?: readonly { readonly name?: string }[]
}

/** Finds the range, in which the first sheet has another name in each language, and the names of all sheets. */
async function locate(token: string, input: Input) {
  const named = await withFileIds(token, input)
  const whole = (await getSpreadsheet(token, textOfField(named, 'spreadsheetId'))) as Whole
  const { properties, sheets = [], namedRanges = [] } = whole
  const names = sheets.flatMap(({ properties: own }) => (own?.title ? [rangeOfSheet(own.title)] : []))
  const range = textOfField(input, 'range') || names[0] || ''
  requireSheet(range, names, namedRanges)
  return { input: { ...named, range } as Input, title: properties?.title, names, sheets }
}

/**
 * Fails where a range names a sheet that isn't there. People call the whole spreadsheet a sheet, and models take its title.
 * Google would refuse that only after the user has agreed, and not say which sheets there are.
 */
function requireSheet(
  range: string,
  names: readonly string[],
  namedRanges: NonNullable<Whole['namedRanges']>,
): void {
  const [, sheet = range] = /^(.*)!/s.exec(range) ?? []
  const isCells = /^[A-Z\d$:]*$/i.test(range) && !/[A-Z]{4}/i.test(range)
  const known = [...names, ...namedRanges.map(({ name }) => name)].map(name => name?.toLowerCase())
  if (isCells || [sheet, rangeOfSheet(sheet)].some(name => known.includes(name.toLowerCase()))) return
  throw new ExplainedError(`There is no sheet ${sheet} in this spreadsheet, but ${names.join(', ')}.`)
}

/** Finds the place of a change. Where there are several sheets, it has to name one: the first would be a guess. */
async function prepare(token: string, given: Input) {
  const { input, title, names, sheets } = await locate(token, given)
  const range = textOfField(given, 'range')
  const isNamed = range.includes('!') || names.some(name => name === range || name === rangeOfSheet(range))
  if (names.length > 1 && !isNamed) {
    throw new ExplainedError(
      `There are several sheets: ${names.join(', ')}. Say which one, as in ${names[0]}!B3.`,
    )
  }
  const called = { spreadsheetId: title ?? nameForUnnamed(textOfField(input, 'spreadsheetId')) }
  return { input, target: title && `${title}, ${input.range}`, called, title, sheets }
}

/** Finds whole rows or columns by the numbers and letters that people see. Google counts from 0, and knows sheets by ids. */
async function prepareDeleting(token: string, given: Input): Promise<Prepared> {
  const { input, target, called, title, sheets } = await prepare(token, given)
  const wanted = textOfField(input, 'range')
  const [, sheet = '', from = '', first, to = from, last = first] =
    /^(?:(.*)!)?([A-Z]{0,3})(\d+)?(?::([A-Z]{0,3})(\d+)?)?$/.exec(wanted) ?? []
  if (!first && !from) {
    throw new ExplainedError(`“${wanted}” names no rows or columns. Say which, such as 3:5 or B:B.`)
  }
  const { properties } = sheets.find(each => !sheet || isCalled(each, sheet)) ?? {}
  if (!properties) throw new ExplainedError(`There is no sheet ${sheet} in “${title}”.`)
  const range = {
    sheetId: properties.sheetId,
    dimension: first ? 'ROWS' : 'COLUMNS',
    startIndex: (first ? Number(first) : columnOf(from)) - 1,
    endIndex: last ? Number(last) : columnOf(to),
  }
  const { told, entered } = await rowsAt(token, textOfField(input, 'spreadsheetId'), range)
  return { input: { ...input, range }, target, called: { ...called, range: told }, entered }
}

const columnOf = (letters: string): number =>
  [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0)

const isCalled = ({ properties: { title = '' } = {} }: Titled, name: string) =>
  [title, rangeOfSheet(title)].includes(name)

/** The rows as they will be written, beside those that stand there: empty cells where it only clears them. */
async function prepareOverwriting(token: string, given: Input, isClearing = false) {
  const { input, target, called } = await prepare(token, given)
  const { range, values: there } = await getSheetEntries(token, ...place(input))
  const values = isClearing ? there.map(row => row.map(() => '')) : rowsIn(input)
  // The range can be larger than what is written into it.
  const present = there.slice(0, values.length).map((row, at) => row.slice(0, values[at]?.length))
  // What is cleared grows with the sheet, so the number of its rows is agreed to as well.
  const size = isClearing ? { rows: there.length } : {}
  const around = await rowsAround(token, textOfField(input, 'spreadsheetId'), range, values)
  return {
    input: { ...input, values, ...size },
    target,
    called: { ...called, range: textOfField(input, 'range') + around.told },
    entered: around.entered,
    present: { values: present, ...size },
  }
}

/**
 * The rows in which cells are overwritten, where there is more in them. They alone say whose price or state that is, and many
 * cells hold the same: after a colleague has added a row, another “open” stands there.
 */
async function rowsAround(
  token: string,
  id: string,
  range: string,
  written: readonly (readonly unknown[])[],
) {
  const [, sheet, column, first] = /^(.*!)([A-Z]+)(\d*)/.exec(range) ?? []
  if (!sheet || written.length === 0) return { told: '' }
  const from = Number(first) || 1
  const lines = `${sheet}${from}:${from + written.length - 1}`
  const [rows, entered] = await Promise.all([
    getSheetValues(token, id, lines),
    getSheetEntries(token, id, lines),
  ])
  const isMore = rows.some((row, at) => row.length > (column === 'A' ? (written[at]?.length ?? 0) : 0))
  const which = written.length > 1 ? 'these rows:\n' : 'this row: '
  return { told: isMore ? `, in ${which}${rows.map(row => row.join(' | ')).join('\n')}` : '', entered }
}

/**
 * Postal codes and telephone numbers, which would lose their first sign if they counted as typed, words behind a dash or a
 * plus, which would be a wrong formula, and numbers of which Google keeps only the first 15 digits, such as those of cards.
 */
const TEXT = /^(0[\d ]*\d|-?\d{16,}|\+\d[\d ()/-]{5,}|[+-].*\p{L}.*)$/su
/** What only counts as a day, a share or an amount if it is typed: “1.234” is 1234 in a German sheet. */
const TYPED = /^(\d{4}-\d\d-\d\d|-?\d+ ?%|-?[1-9]\d{0,2}\.\d{3})$/
/** A total, which is wanted after a look at the amounts. Whoever has written it, it adds up cells and reaches nothing else. */
const TOTAL = /^=(?:SUM|AVERAGE|COUNTA?|MAX|MIN)\((?:\$?[A-Z]{1,3}\$?\d*:?){1,2}\)$/i

/**
 * The values as they are entered. Text of somebody else must never run as a formula: it is text to the letter, but for what
 * sums and filters would then pass over.
 */
function asEntered(rows: readonly Row[], isFromOutside: boolean): readonly [readonly Row[], ValueInput] {
  const isTyped = (cell: unknown) => typeof cell === 'string' && (TYPED.test(cell) || TOTAL.test(cell))
  if (isFromOutside && !rows.flat().some(isTyped)) return [rows, 'RAW']
  const isText = (cell: string) => (isFromOutside ? cell !== '' && !isTyped(cell) : TEXT.test(cell))
  const cells = rows.map(row =>
    row.map(cell => (typeof cell === 'string' && isText(cell) ? `'${cell}` : cell)),
  )
  return [cells, 'USER_ENTERED']
}

/** The rows with their numbers, so that a single cell can be changed. */
function numbered(rows: readonly (readonly unknown[])[], range: string, sheets: readonly string[]): string {
  const [, column = 'A', first = 1] = /(?:!|^)([A-Z]{1,3})(\d*)(?=:|$)/.exec(range) ?? []
  const lines = rows.map((row, at) => `${(Number(first) || 1) + at}: ${JSON.stringify(row)}`)
  const others = sheets.length > 1 ? [`The spreadsheet has these sheets: ${sheets.join(', ')}`] : []
  const head = `${range}: each row by its number, its cells from column ${column} on`
  return [...others, head, ...lines].join('\n')
}

const place = (input: Input) => [textOfField(input, 'spreadsheetId'), textOfField(input, 'range')] as const

/** A formula over cells of one column, such as a sum. */
const OVER_COLUMN = /^=.*\b([A-Z]+)\$?\d+:\$?\1\$?\d+\b/i

const isTotal = (row: readonly unknown[]): boolean => row.some(cell => OVER_COLUMN.test(String(cell)))

type Entries = Awaited<ReturnType<typeof getSheetEntries>>

const isEmpty = (row: Row = []) => row.every(cell => cell === '')

/**
 * The table that new rows belong to, unless a cell of it was named. Google puts them below all that stands in a range, and so
 * below the totals that stand apart there.
 */
function aboveTotals({ range, values }: Entries, wanted: string): string {
  const last = values.findLastIndex(row => !isEmpty(row) && !isTotal(row))
  const hasTotals = last >= 0 && last < values.length - 1 && isEmpty(values[last + 1])
  const [, sheet = '', column = 'A', row] = /^(.*!)([A-Z])(\d*)(?![A-Z])[^!]*$/.exec(range) ?? []
  if (!hasTotals || !sheet) return wanted
  const first = values[last]?.findIndex(cell => cell !== '') ?? 0
  return sheet + String.fromCharCode(column.charCodeAt(0) + first) + ((Number(row) || 1) + last)
}

const widthOf = (rows: readonly Row[]) => rows.reduce((most, { length }) => Math.max(most, length), 0)

/**
 * The next rows of a list if they hold nothing but unticked boxes, and the cells to write beside those. Google takes such rows for
 * filled, and would put new ones below them all, where nobody looks.
 */
function besideBoxes({ range, values }: Entries, rows: readonly Row[]) {
  const isFree = (row: Row) => row.every(cell => cell === '' || cell === false)
  const last = values.findLastIndex(row => !isFree(row) && !isTotal(row))
  // Above totals, a new row is put in, or workflows that watch the list wouldn't notice it.
  if (values.slice(last + 1).some(isTotal)) return null
  // Many have no title above their boxes.
  const list = values.slice(0, last + 2)
  const free = values.slice(last + 1, last + 1 + rows.length)
  const width = widthOf(list)
  // Where two tables stand side by side, only Google knows which is meant.
  const isOne = [...Array(width).keys()].every(at => list.some(row => (row[at] ?? '') !== ''))
  const cells = free.flatMap((there, at) => {
    const fitting = isFree(there) && there.includes(false) && besideBox(there, rows[at] ?? [], width)
    return fitting ? [fitting] : []
  })
  const [, sheet, from, row, to] = /^(.*!)([A-Z]+)(\d*):([A-Z]+)\d*$/.exec(range) ?? []
  if (!sheet || !isOne || cells.length < rows.length) return null
  const first = (Number(row) || 1) + last + 1
  return { place: `${sheet}${from}${first}:${to}${first + rows.length - 1}`, free, cells }
}

/**
 * The cells of a new row, which can leave out the boxes before its first one. What is null stays as it is. Nothing if a text would
 * take a box's place, or if there are only ticks: the rows there can be such entries themselves.
 */
function besideBox(there: Row, row: Row, width: number): Row | null {
  const isTick = (cell: unknown) => /^(true|false)?$/i.test(String(cell ?? ''))
  const boxes = [...there, ''].findIndex(cell => cell !== false)
  const cells = [row, [...Array(boxes).fill(null), ...row]].find(
    all => all.length <= width && all.every((cell, at) => there[at] !== false || isTick(cell)),
  )
  if (!cells || row.every(isTick)) return null
  return cells.map((cell, at) => (there[at] === false ? /^true$/i.test(String(cell)) || null : cell))
}

/** Whether a cell is in the only table of a sheet. */
const isInOnlyTable = ({ values }: Entries, column: string, row: number): boolean =>
  row <= values.length && columnOf(column.toUpperCase()) <= widthOf(values) && !values.some(isEmpty)

async function append(token: string, input: Input, isFromOutside: boolean) {
  const [id, wanted] = place(input)
  const values = rowsIn(input)
  const [, sheet, column = '', row] = /^(.*)!([A-Z]+)(\d+)$/i.exec(wanted) ?? []
  const whole = !sheet || sheet.startsWith("'") ? (sheet ?? wanted) : rangeOfSheet(sheet)
  const there = await getSheetEntries(token, id, whole)
  const next = !sheet || isInOnlyTable(there, column, Number(row)) ? besideBoxes(there, values) : null
  // A colleague can have been faster, and what a formula further up fills isn't among the entries.
  const now = next ? await getSheetValues(token, id, next.place) : []
  if (next && now.every((each, at) => each.every((cell, y) => cell === '' || next.free[at]?.[y] === false))) {
    const answer = await updateSheetValues(token, id, next.place, ...asEntered(next.cells, isFromOutside))
    return { ...(answer as object), values }
  }
  const range = sheet ? wanted : aboveTotals(there, wanted)
  return write(appendToSheet, token, { ...input, range }, isFromOutside)
}

/** The service answers with the number of rows. The user, and the next step of a workflow, want to know what is in them. */
async function write(how: typeof updateSheetValues, token: string, input: Input, isFromOutside: boolean) {
  const values = rowsIn(input)
  const answer = await how(token, ...place(input), ...asEntered(values, isFromOutside))
  return { ...(answer as object), values }
}

const OPERATIONS: readonly Operation[] = [
  {
    name: 'spreadsheets.values.get',
    description: 'Read the rows of a sheet',
    effect: 'reads',
    inputSchema: textFieldsSchema(SPREADSHEET, RANGE),
    targetField: 'spreadsheetId',
    async run(token, input) {
      const { input: whole, names } = await locate(token, input)
      const { range, values } = await getSheetEntries(token, ...place(whole), false)
      return numbered(values, range, names)
    },
  },
  {
    name: 'spreadsheets.values.append',
    description: 'Add rows below those of a sheet',
    effect: 'adds',
    takesAll: true,
    inputSchema: withRows(textFieldsSchema(SPREADSHEET, SHEET)),
    targetField: 'spreadsheetId',
    prepare,
    run: append,
  },
  {
    name: 'spreadsheets.values.update',
    description: 'Overwrite cells of a sheet',
    effect: 'overwrites',
    inputSchema: withRows(textFieldsSchema({ ...SPREADSHEET, ...CELLS })),
    targetField: 'spreadsheetId',
    prepare: (token, input) => prepareOverwriting(token, input),
    run: (token, input, isFromOutside) => write(updateSheetValues, token, input, isFromOutside),
  },
  {
    name: 'spreadsheets.values.clear',
    description: 'Empty cells of a sheet',
    effect: 'overwrites',
    inputSchema: textFieldsSchema({ ...SPREADSHEET, ...CELLS }),
    targetField: 'spreadsheetId',
    prepare: (token, input) => prepareOverwriting(token, input, true),
    run: (token, input) => clearSheetValues(token, ...place(input)),
  },
  {
    name: 'spreadsheets.batchUpdate/deleteDimension',
    description: 'Delete whole rows or columns of a sheet',
    effect: 'overwrites',
    inputSchema: textFieldsSchema({
      ...SPREADSHEET,
      range: "Their numbers or letters, such as 'Sales'!3:5 or 'Sales'!B:B",
    }),
    targetField: 'spreadsheetId',
    prepare: prepareDeleting,
    async run(token, input) {
      await deleteLines(token, textOfField(input, 'spreadsheetId'), input.range as object)
      // Google answers with ids alone.
      return ''
    },
  },
  {
    name: 'spreadsheets.get',
    description: 'Describe a spreadsheet and its sheets; without an id, list the newest spreadsheets',
    effect: 'reads',
    inputSchema: textFieldsSchema({}, { ...SPREADSHEET, howMany: `Of a list: ${HOW_MANY}` }),
    targetField: 'spreadsheetId',
    async run(token, input) {
      const id = textOfField(await withFileIds(token, input), 'spreadsheetId')
      if (id) return getSpreadsheet(token, id)
      return toldAs('spreadsheets', await listSpreadsheets(token, howManyToRead(input, 'howMany')))
    },
  },
  {
    name: 'spreadsheets.create',
    description: 'Create a spreadsheet, with rows if there are any',
    effect: 'adds',
    inputSchema: {
      ...withRows(textFieldsSchema({}, { title: 'Always given: title of the spreadsheet' })),
      required: [],
    },
    laterAs: 'spreadsheets.values.append',
    async run(token, input, isFromOutside) {
      const title = textOfField(input, 'title') || 'DuvevOV Spreadsheet'
      const created = { ...(await createSpreadsheet(token, title)), title }
      if ([input.values || []].flat(2).length === 0) return created
      // These wait for themselves if they come too soon. Else all would be done again, and make another spreadsheet.
      await whenNotTooSoon(async () => {
        const { input: whole } = await prepare(token, { spreadsheetId: created.id })
        await appendToSheet(token, ...place(whole), ...asEntered(rowsIn(input), isFromOutside))
      })
      return created
    },
  },
]

/** The rows to write. An earlier step may have written them as JSON. */
function rowsIn({ values, range }: Input): unknown[][] {
  const given = typeof values === 'string' ? (rowsWritten(values) ?? values) : values
  const list = [given ?? []].flat()
  // Small models leave out the inner brackets. That is a row then, unless the range is a single column.
  const isColumn = /(?:^|!)([A-Z]+)\d*:\1\d*$/i.test(String(range))
  const isFlat = list.length > 0 && !list.some(Array.isArray)
  const rows = isFlat && !isColumn ? [list] : list.map(row => [row].flat())
  if (rows.length === 0) throw new ExplainedError('There are no values to write. Say which.')
  return rows.map(row =>
    row.map(cell => (typeof cell === 'object' && cell ? JSON.stringify(cell) : counted(cell))),
  )
}

/**
 * Numbers that a model has written as text become numbers, so that they can be added up. If a text would change by
 * that, it stays, and a number that is too long for the sheet becomes one.
 */
function counted(cell: unknown) {
  const written = String(cell)
  if (TEXT.test(written)) return written
  return Number.isFinite(Number(cell)) && String(Number(cell)) === cell && !TYPED.test(cell)
    ? Number(cell)
    : cell
}

/**
 * Finds rows in a text, as in `values: [["Lamp", 12]]`. This can also be the list alone, or rows in the form in which
 * they were read.
 */
function rowsWritten(text: string): unknown[][] | undefined {
  const read = [...text.matchAll(/^\d+: (\[.*\])$/gm)]
  if (read.length > 0) return read.map(([, row = '']) => JSON.parse(row))
  const [, list = ''] = /(?:^|\bvalues?[:\s]+)(\[\s*\[[\s\S]*\])/i.exec(text.trim()) ?? []
  for (const { index } of list.matchAll(/\]\s*\]/g)) {
    const end = list.indexOf(']', index + 1) + 1
    try {
      return JSON.parse(list.slice(0, end))
    } catch {
      // The text isn't valid JSON, since a cell has such brackets in it.
    }
  }
  return undefined
}

function byWords({ request, input: handedOver, capabilityId, targetResourceId }: Job) {
  const spreadsheetId = targetResourceId ?? spreadsheetIn(request)
  const name = capabilityId ?? (spreadsheetId ? 'spreadsheets.values.get' : 'spreadsheets.get')

  if (!spreadsheetId && name.startsWith('spreadsheets.values.')) {
    throw new ExplainedError('No spreadsheet ID found. Include a Google Sheets URL or spreadsheet ID.')
  }
  const range = rangeIn(request)
  if (!range && ['spreadsheets.values.update', 'spreadsheets.values.clear'].includes(name)) {
    throw new ExplainedError('It isn’t clear which cells change. Name them, such as “range: Sales!B3”.')
  }
  // New rows can be what was handed over. When cells are overwritten, that would be a guess.
  const whole = name === 'spreadsheets.values.update' ? undefined : handedOver
  const values = rowsWritten(request) ?? rowsWritten(handedOver) ?? whole
  // The rows may be there as well, and have quotes.
  const title = titleInRequest(request.replace(/\[[\s\S]*\]/, ''))
  return { name, input: { spreadsheetId, range, title, values: values || undefined } }
}

const spreadsheetIn = (text: string): string | undefined =>
  /spreadsheet[_\s]?id[:\s]+([\w-]{20,})/i.exec(text)?.[1] ??
  /spreadsheets\/d\/([\w-]+)/i.exec(text)?.[1] ??
  /(?<![\w-])[\w-]{44}(?![\w-])/.exec(text)?.[0]

function rangeIn(text: string): string | undefined {
  const range = /\brange[:\s]+((?:'[^']+'|[\p{L}\p{M}\d_]+(?=!))?!?[\w:]+)/iu.exec(text)?.[1]
  if (range) return range
  const sheet = /\bsheet(?:\s+tab)?[:\s]+["'“]?([\p{L}\p{M}\d]+)/iu.exec(text)?.[1]
  return sheet && !/^(of|in|to|with|from|and|id)$/i.test(sheet) ? rangeOfSheet(sheet) : undefined
}

export const sheets: Service = { operations: OPERATIONS, byWords }
