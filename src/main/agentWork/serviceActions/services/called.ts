import { ExplainedError } from '../../../frame/errors/index.ts'
import { type Capability, executeCapability, readGrid } from '../../../services/connections/index.ts'
import { type Called, type Input, isRecord } from '../action.ts'
import { type Found, isId, labelOfFound } from './found.ts'
import { piecesIn, textBetween, textOfPieces } from './pieces.ts'

export interface Looked {
  readonly called: Called
  /** The name of the last thing in the address, unless it is the usual one. */
  readonly target?: string
  /** What is changed or deleted itself, as it stands at the address of the action. */
  readonly present?: Found
  /** Only of sheets. */
  readonly entered?: unknown
}

type Reading = (address: string, values: Input) => Promise<Found | undefined>

const isSame = (one: string, other: string) => one.replaceAll('{+', '{') === other.replaceAll('{+', '{')

/** Reads what stands at an address of a service, if that can be read. */
export const addressReader =
  (all: readonly Capability[], token: string): Reading =>
  async (address, values) => {
    const reader = all.find(
      ({ id, httpMethod, path }) => httpMethod === 'GET' && isSame(path, address) && /\.get$/.test(id),
    )
    try {
      return reader && ((await executeCapability(reader, values, token)) as Found)
    } catch {
      // Whether something can be done there is for the service to say.
      return undefined
    }
  }

/** Whoever has an address as id needs no other name. */
export const nameForUnnamed = (id: unknown): string =>
  String(id).includes('@') ? String(id) : `${id}, whose name can’t be read`

/**
 * Finds out what the user calls all that an action names by ids or numbers. Whatever has an id in a service can be read at the
 * address that ends with it.
 */
export async function lookUpNames(
  { id, httpMethod, path, pathParams, platformId }: Capability,
  all: readonly Capability[],
  input: Input,
  token: string,
): Promise<Looked> {
  const read = addressReader(all, token)
  // A text is replaced in all tabs of a document, and places are counted in the first.
  const asked = { ...input, includeTabsContent: 'containsText' in input }
  const called: Record<string, string> = {}
  let file: Found | undefined
  let present: Found | undefined
  let target: string | undefined
  for (const { 0: place, 1: name = '', index } of path.matchAll(/\{\+?([^}]+)\}/g)) {
    const { default: usual } = pathParams.find(param => param.name === name) ?? {}
    const isUsual = usual !== undefined && input[name] === usual
    const address = path.slice(0, index + place.length)
    const found = isUsual ? undefined : await read(address, asked)
    target = isUsual ? undefined : ((found && nameOf(found)) ?? nameForUnnamed(input[name]))
    called[name] = target ?? String(usual)
    file ??= found
    if (address !== path) continue
    present = found
    // A deletion takes along what others have written by then.
    if (httpMethod === 'DELETE' && found?.modifiedTime)
      called[name] += `, last changed ${toTheSecond(found.modifiedTime)}`
  }
  const others = Object.entries(input).filter(([name]) => !(name in called))
  const entered: unknown[] = []
  const whatStands = async (place: Place) => {
    // Of several requests, the first can move what the next one is about.
    if (!id.includes('/')) return undefined
    if (platformId !== 'google_sheets') return file && 'body' in file && textAt(file.body, place)
    const rows = await rowsAt(token, String(input.spreadsheetId), place)
    entered.push(rows.entered)
    return rows.told
  }
  const given = Object.fromEntries(others)
  // What names nothing but a sheet is done to all that stands in it.
  const isWholeSheet = Object.keys(given).join() === 'sheetId'
  const more = id.includes('batchUpdate')
    ? await namesWithin(file, isWholeSheet ? { sheetId: { ...given, startIndex: 0 } } : given, whatStands)
    : await namesAlike(path, all, given, read)
  const names = { ...called, ...more }
  return { called: names, target, present, ...(entered.length > 0 && { entered }) }
}

const toTheSecond = (time: string): string =>
  new Date(time).toLocaleString('en-GB', { dateStyle: 'medium', timeStyle: 'medium' })

const nameOf = (found: Found): string | undefined =>
  labelOfFound(found) ?? (textOfPieces(piecesIn(found)).trim() || undefined)

/**
 * The names of ids that aren't part of the address. They are mostly of the same kind as what stands there, such as the
 * folder into which a file is moved.
 */
async function namesAlike(
  path: string,
  all: readonly Capability[],
  input: Input,
  read: Reading,
): Promise<Called> {
  const [kind = ''] = path.split('/{')
  const address = all.find(each => each.path.replace(/\{[^}/]+\}$/, '') === `${kind}/`)?.path ?? ''
  const [, param = ''] = /\{\+?([^}]+)\}$/.exec(address) ?? []
  const called: Record<string, string> = {}
  for (const [name, value] of Object.entries(input)) {
    const ids = Array.isArray(value) ? value.map((each, at) => [`${name}.${at}`, each]) : [[name, value]]
    for (const [where, id] of ids) {
      const found = typeof id === 'string' && isId(id) ? await read(address, { [param]: id }) : undefined
      const known = found && nameOf(found)
      if (known) called[where] = known
    }
  }
  return called
}

/** The names of what a request means inside a file, such as its sheets, and what stands at the places that it names. */
async function namesWithin(
  file: Found | undefined,
  input: Input,
  whatStands: (place: Place) => Promise<string | false | undefined>,
  path = '',
): Promise<Called> {
  const called: Record<string, string> = {}
  for (const [name, value] of Object.entries(input)) {
    const where = path + name
    const known = isPlace(value)
      ? await whatStands(value)
      : /ids?(\.\d+)?$/i.test(where) && !isRecord(value)
        ? nameWithin(file, value)
        : undefined
    if (/^(containsText|findReplace)$/.test(name)) called[where] = withLines(Object(value), file)
    else if (known) called[where] = known
    else if (isRecord(value)) Object.assign(called, await namesWithin(file, value, whatStands, `${where}.`))
  }
  return called
}

/** A place that is named by numbers alone. A colleague who adds something before it moves everything else there. */
interface Place {
  readonly sheetId?: number
  readonly dimension?: string
  readonly startIndex?: number
  readonly endIndex?: number
  readonly index?: number
  readonly rowIndex?: number
  readonly columnIndex?: number
}

const isPlace = (value: unknown): value is Place =>
  isRecord(value) &&
  Object.keys(value).some(name => /index$/i.test(name)) &&
  Object.keys(value).every(name => /^(sheetId|dimension|(start|end)?(row|column)?index)$/i.test(name))

/** What stands in a part of a sheet, after the name that this part has for people, and what was entered there. */
export async function rowsAt(token: string, spreadsheetId: string, place: Place) {
  const { sheetId, dimension, startIndex, endIndex, rowIndex, columnIndex, ...range } = place
  const line = dimension === 'COLUMNS' ? 'Column' : 'Row'
  const grid =
    startIndex === undefined
      ? { startRowIndex: rowIndex, startColumnIndex: columnIndex, ...range }
      : { [`start${line}Index`]: startIndex, [`end${line}Index`]: endIndex }
  const [there, entered] = await Promise.all(
    [false, true].map(asEntered => readGrid(token, spreadsheetId, { sheetId, ...grid }, asEntered)),
  )
  const rows = there?.values.map(row => row.join(' | ')).join('\n')
  return { told: `${there?.range}: ${rows || 'nothing'}`, entered }
}

/** How much is shown of the text on either side of a place. */
const AROUND = 40

function textAt(body: unknown, { startIndex, endIndex, index }: Place): string {
  const pieces = piecesIn(body)
  if (index === undefined) {
    return textBetween(pieces, startIndex ?? 0, endIndex ?? Infinity) || 'something without text'
  }
  const [before, after] = [
    textBetween(pieces, Math.max(0, index - AROUND), index),
    textBetween(pieces, index, index + AROUND),
  ]
  return `between “${before}” and “${after}”`
}

/** A text that is replaced wherever it stands, with the lines in which it does: “30 euros” is also a part of “230 euros”. */
function withLines({ text, matchCase, searchByRegex }: Input, file?: Found): string {
  if (!file || !text || searchByRegex) {
    throw new ExplainedError(
      'Nobody could see beforehand where this replaces a text. Read what stands there, and change each place by itself.',
    )
  }
  // A paragraph is a single line, and can be long.
  const around = `.{0,${AROUND}}`
  const part = `(?:${around}${String(text).replace(/[^\p{L}\p{N}]/gu, '\\$&')})+${around}`
  const lines = linesIn(file).flatMap(line => line.match(new RegExp(part, matchCase ? 'g' : 'gi')) ?? [])
  return `${text}, in ${lines.length} line${lines.length === 1 ? '' : 's'}:\n${lines.join('\n')}`
}

/** The lines of a file of Google's editors. In a table, only the whole row says whose price a cell holds. */
function linesIn(part: unknown): readonly string[] {
  if (!isRecord(part)) return []
  const { tableCells, elements = part.textElements } = part
  if (Array.isArray(tableCells)) return [tableCells.map(cell => linesIn(cell).join(' ').trim()).join(' | ')]
  return elements ? textOfPieces(piecesIn(elements)).split(/[\n\v]/) : Object.values(part).flatMap(linesIn)
}

/** The name or the text of something in a file, such as a sheet or a slide. */
function nameWithin(file: unknown, id: unknown): string | undefined {
  if (!isRecord(file)) return undefined
  const isIt = Object.entries(file).some(([name, value]) => /id$/i.test(name) && String(value) === String(id))
  if (isIt) return nameOf(file)
  for (const part of Object.values(file)) {
    const name = nameWithin(part, id)
    if (name !== undefined) return name
  }
  return undefined
}
