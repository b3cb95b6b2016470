import { randomUUID } from 'node:crypto'
import { DISCOVERY } from './discovery.ts'

/** By title: the rows of each sheet. Text that was entered as a formula is `{ formula }`. */
type Sheets = Record<string, unknown[][]>

/** Somebody who may see a file. */
export interface Permission {
  readonly id: string
  readonly role: string
  readonly emailAddress: string
  readonly displayName?: string
}

export interface DriveFile {
  readonly name: string
  readonly mimeType?: string
  readonly createdTime?: string
  readonly modifiedTime?: string
  readonly parents?: readonly string[]
  /** Whether it lies in a company's shared drive, of which Google tells only on request. */
  readonly isShared?: boolean
  /** Whether it lies in the bin. There it is still read and written. */
  readonly trashed?: boolean
  readonly permissions?: readonly Permission[]
  /** Whose it is, and whether the user has opened or changed it. They own it if nothing is said, unless it lies in a shared drive. */
  readonly ownedByMe?: boolean
  readonly viewedByMe?: boolean
  readonly modifiedByMe?: boolean
}

interface Ask {
  readonly method: string
  readonly query: URLSearchParams
  // biome-ignore lint/suspicious/noExplicitAny: each path has a body of its own
  readonly body: any
}

/** An error of the real service, in its own words. */
export class Refusal extends Error {
  readonly code: number
  constructor(code: number, message: string) {
    super(message)
    this.code = code
  }
}

/** Google's Docs, Sheets, Drive and Calendar, with the descriptions of their interfaces. */
export function googleFiles() {
  /** The documents by their ids. */
  const documents = new Map<
    string,
    { title: string; text: string; tabs?: Readonly<Record<string, string>> }
  >()
  const spreadsheets = new Map<string, Sheets>()
  /** The files, the newest first. */
  const files = new Map<string, DriveFile>()
  const presentations = new Map<string, object>()
  const events = new Map<string, Readonly<Record<string, unknown>>>()
  const calendars: { readonly id: string; readonly [more: string]: unknown }[] = []
  /** The ids with which video calls were requested. */
  const known = new Set<string>()

  function docs(path: string, { method, query, body }: Ask): object {
    if (path === 'v1/documents' && method === 'POST') {
      const documentId = `doc-${randomUUID()}`
      documents.set(documentId, { title: body.title, text: '\n' })
      return { documentId, title: body.title }
    }
    const [, id = '', act] = /^v1\/documents\/([^:]+)(:batchUpdate)?$/.exec(path) ?? []
    const document = documents.get(id) ?? notFound()
    const revisionId = `revision of ${document.text}`
    const { requiredRevisionId = revisionId } = body?.writeControl ?? {}
    if (requiredRevisionId !== revisionId) {
      throw new Refusal(400, 'The required revision ID does not match the latest revision.')
    }
    if (act) {
      const next = { text: document.text }
      if (body.requests.length === 0) throw new Refusal(400, 'Must specify at least one request.')
      const replies = body.requests.map((each: Request) => change(next, each))
      document.text = next.text
      return { documentId: id, replies }
    }
    const told = { documentId: id, title: document.title, revisionId }
    const bodyOf = (text: string) => ({ content: [{ endIndex: 1, sectionBreak: {} }, ...paragraphsOf(text)] })
    if (query.get('includeTabsContent') !== 'true') return { ...told, body: bodyOf(document.text) }
    const tabs = Object.entries({ 'Tab 1': document.text, ...document.tabs }).map(([title, text]) => ({
      tabProperties: { title },
      documentTab: { body: bodyOf(text) },
    }))
    return { ...told, tabs }
  }

  function sheets(path: string, { method, query, body }: Ask): object {
    if (path === 'v4/spreadsheets' && method === 'POST') {
      const spreadsheetId = `sheet-${randomUUID()}`
      spreadsheets.set(spreadsheetId, { Tabelle1: [] })
      return { spreadsheetId, spreadsheetUrl: `https://docs.google.com/spreadsheets/d/${spreadsheetId}/edit` }
    }
    const [, several] = /^(v4\/spreadsheets\/[^/:]+\/values):batchUpdate$/.exec(path) ?? []
    if (several) {
      const option = new URLSearchParams({ valueInputOption: body.valueInputOption })
      for (const { range, values } of body.data)
        sheets(`${several}/${range}`, { method: 'PUT', query: option, body: { values } })
      return {}
    }
    const [, id = '', batch, range, act] =
      /^v4\/spreadsheets\/([^/:]+)(:batchUpdate|\/values:batchGetByDataFilter)?(?:\/values\/(.+?)(:append|:clear)?)?$/.exec(
        path,
      ) ?? []
    const found = spreadsheets.get(id) ?? notFound()
    if (batch === ':batchUpdate') {
      for (const { deleteDimension, deleteSheet } of body.requests) {
        if (deleteSheet) delete found[titleOf(found, deleteSheet.sheetId)]
        if (deleteSheet) continue
        if (!deleteDimension) throw new Refusal(400, 'Invalid requests[0]: No request set.')
        const { sheetId = 0, dimension, startIndex = 0, endIndex } = deleteDimension.range
        const rows = found[titleOf(found, sheetId)] ?? []
        for (const line of dimension === 'ROWS' ? [rows] : rows)
          line.splice(startIndex, endIndex - startIndex)
      }
      return { spreadsheetId: id, replies: [{}] }
    }
    if (batch) {
      const valueRanges = body.dataFilters.map(({ gridRange }: { gridRange: GridRange }) => ({
        valueRange: valuesAt(found, gridRange, body.valueRenderOption === 'FORMULA'),
      }))
      return { spreadsheetId: id, valueRanges }
    }
    if (range === undefined) {
      const sheets = Object.keys(found).map((title, at) => ({
        properties: { title, sheetId: sheetIdAt(at) },
      }))
      return { spreadsheetId: id, properties: { title: files.get(id)?.name ?? 'Untitled' }, sheets }
    }
    const title = sheetIn(found, range)
    const rows = found[title] ?? []
    const at = cellsIn(
      range.replace(/[^!]+$/, cells =>
        /^[a-z]*\d+(:[a-z]*\d+)?$/.test(cells) ? cells.toUpperCase() : cells,
      ),
    )
    if (method === 'GET') {
      const values = rows
        .slice(at.row, at.toRow)
        .map(row => row.slice(at.column, at.toColumn))
        .map(row => row.map(cell => shown(cell, query.get('valueRenderOption') === 'FORMULA')))
        .map(row => row.slice(0, row.findLastIndex(cell => cell !== '') + 1))
      const [cells = 'A1:Z1000'] = /[^!]+$/.exec(range === title || range.endsWith("'") ? '' : range) ?? []
      const named = cells.toUpperCase().replace(/^(\d+):(\d+)$/, 'A$1:Z$2')
      return { range: `${title}!${named}`, ...(values.length > 0 && { values }) }
    }
    if (act === ':clear') found[title] = cleared(rows, at)
    else {
      const option = query.get('valueInputOption')
      if (!option) throw new Refusal(400, "'valueInputOption' is required but not specified")
      const values = body.values.map((row: unknown[]) => row.map(cell => entered(cell, option)))
      const isInserted = query.get('insertDataOption') === 'INSERT_ROWS'
      found[title] = act ? appended(rows, values, at, isInserted) : written(rows, values, at)
    }
    const updatedRows = body.values?.length
    if (!act) return { spreadsheetId: id, updatedRange: range, updatedRows }
    const updatedRange = `${title}!A${rows.length + 1}:Z${rows.length + updatedRows}`
    return { spreadsheetId: id, updates: { updatedRange, updatedRows } }
  }

  function drive(path: string, { method, query, body }: Ask): object | null {
    const [, id, kind, within] = /^drive\/v3\/files\/([^/]+)(?:\/(permissions)(?:\/(.+))?)?$/.exec(path) ?? []
    const fields = query.get('fields')
    if (path === 'drive/v3/about') {
      if (!fields) throw new Refusal(400, "The 'fields' parameter is required for this method.")
      return { storageQuota: { limit: '16106127360', usage: '4026531840' } }
    }
    // What a file contains goes to another address.
    if (!id && method === 'POST') {
      const made = `file-${randomUUID()}`
      files.set(made, { name: body.name ?? 'Untitled', parents: body.parents })
      return masked({ id: made, ...files.get(made) }, fields)
    }
    if (!id) {
      if (query.get('q')?.includes('fullText') && query.has('orderBy')) {
        throw new Refusal(403, 'Sorting is not supported for queries with fullText terms.')
      }
      if (/\bcontains [^']|^\S+ \S+$/.test(query.get('q') ?? '')) throw new Refusal(400, 'Invalid Value')
      const size = Number(query.get('pageSize') ?? 100)
      const [, words = ''] = /name contains '((?:[^'\\]|\\.)*)'/.exec(query.get('q') ?? '') ?? []
      const wanted = words.replace(/\\(.)/g, '$1').toLowerCase()
      const [, since = ''] = /createdTime > '(.+?)'/.exec(query.get('q') ?? '') ?? []
      const found = [...files]
        .filter(([, { createdTime = '9' }]) => createdTime > since)
        .filter(([, { name }]) => name.toLowerCase().includes(wanted))
        .filter(([, { trashed }]) => !trashed || !query.get('q')?.includes('trashed=false'))
        .filter(([, { isShared }]) => !isShared || query.get('includeItemsFromAllDrives') === 'true')
        .map(([id, file]) => ({ id, ...(!file.isShared && { ownedByMe: true }), ...file }))
        .map(file => masked(file, /files\((.*)\)/.exec(fields ?? '')?.[1]))
      return page('files', found, query, size)
    }
    const file = files.get(id) ?? notFound(`File not found: ${id}.`)
    if (file.isShared && query.get('supportsAllDrives') !== 'true') notFound(`File not found: ${id}.`)
    const { permissions = [], parents = [] } = file
    if (kind && !within && method === 'POST') {
      const { type, role, emailAddress, domain } = body
      if (!/^(owner|organizer|fileOrganizer|writer|commenter|reader)$/.test(role)) {
        throw new Refusal(400, 'The specified role is invalid or not supported.')
      }
      if (type !== 'anyone' && !emailAddress && !domain) {
        throw new Refusal(400, 'The permission type field is required.')
      }
      if (emailAddress === '' || domain === '') {
        throw new Refusal(
          400,
          'The specified domain is invalid or not applicable for the given permission type.',
        )
      }
      const made = { ...body, id: `p${permissions.length + 1}` }
      files.set(id, { ...file, permissions: [...permissions, made] })
      return masked(made, fields)
    }
    if (kind && !within) return { permissions: permissions.map(each => masked(each, fields)) }
    if (within) {
      const found =
        permissions.find(each => each.id === within) ?? notFound(`Permission not found: ${within}.`)
      if (method !== 'DELETE') return masked(found, fields)
      files.set(id, { ...file, permissions: permissions.filter(each => each !== found) })
      return null
    }
    if (method === 'PATCH') {
      if (body.parents)
        throw new Refusal(403, 'The parents field is not directly writable in update requests.')
      const [to, from = ''] = [query.get('addParents'), query.get('removeParents') ?? undefined]
      const left = parents.filter(folder => !from.split(',').includes(folder))
      if (to && left.length > 0) throw new Refusal(403, 'Increasing the number of parents is not allowed')
      files.set(id, { ...file, ...body, ...(to && { parents: [to] }) })
      return masked({ id, ...files.get(id) }, fields)
    }
    if (method !== 'DELETE')
      return masked({ id, webViewLink: `https://drive.google.com/file/d/${id}`, ...file }, fields)
    files.delete(id)
    return null
  }

  function calendar(path: string, { method, query, body }: Ask): object | null {
    if (path === 'calendar/v3/users/me/calendarList') return { items: calendars }
    if (path === 'calendar/v3/freeBusy') {
      if (!body.items?.length) return { calendars: {} }
      const [{ id }] = body.items
      const errors = [{ domain: 'global', reason: 'notFound' }]
      const isKnown = id === 'primary' || calendars.some(each => each.id === id)
      return { calendars: { [id]: { busy: [], ...(!isKnown && { errors }) } } }
    }
    const [, calendarId = '', id] =
      /^calendar\/v3\/calendars\/([^/]+)\/events(?:\/(.+))?$/.exec(path) ?? notFound()
    const others = calendars.filter(each => !each.primary).map(each => each.id)
    if (![...others, 'primary'].includes(calendarId)) notFound()
    // Events of another calendar are organised by that.
    const isHere = (event: object) => {
      const { organizer } = event as { readonly organizer?: { readonly email?: string } }
      return calendarId === (others.find(each => each === organizer?.email) ?? 'primary')
    }
    const { requestId } = body?.conferenceData?.createRequest ?? {}
    const isIgnored = query.get('conferenceDataVersion') !== '1' || known.has(requestId)
    if (body && (isIgnored || !requestId)) delete body.conferenceData
    if (body?.conferenceData) {
      known.add(requestId)
      body.conferenceData = { ...body.conferenceData, conferenceId: `call-${known.size}` }
    }
    const times = [body?.start?.dateTime, body?.end?.dateTime].filter(Boolean)
    const isWellFormed = times.every(time => /T\d\d:\d\d:\d\d/.test(time))
    if (!isWellFormed || !Array.isArray(body?.attendees ?? [])) throw new Refusal(400, 'Bad Request')
    if (id) {
      const event = patched(events.get(id) ?? notFound(), body)
      if (timeOf(event, 'end') <= timeOf(event, 'start')) {
        throw new Refusal(400, 'The specified time range is empty.')
      }
      events.set(id, event)
      if (method === 'DELETE') events.delete(id)
      return method === 'DELETE' ? null : { id, ...event }
    }
    if (method === 'POST') {
      if (!body.end) throw new Refusal(400, 'Missing end time.')
      const id = `event${events.size}`
      const event = { ...body, ...(calendarId !== 'primary' && { organizer: { email: calendarId } }) }
      events.set(id, event)
      return { id, ...event }
    }
    if (query.get('orderBy') === 'startTime' && query.get('singleEvents') !== 'true') {
      throw new Refusal(400, 'The requested ordering is not available for the particular query.')
    }
    const [from, to] = [query.get('timeMin'), query.get('timeMax')]
    for (const time of [from, to]) {
      if (time && !/(Z|[+-]\d\d:\d\d)$/.test(time)) throw new Refusal(400, 'Bad Request')
    }
    const types = query.getAll('eventTypes')
    const found = [...events]
      .map(([id, event]) => ({ id, eventType: 'default', ...event }))
      .filter(isHere)
      .filter(event =>
        JSON.stringify(event)
          .toLowerCase()
          .includes(query.get('q')?.toLowerCase() ?? ''),
      )
      .filter(event => types.length === 0 || types.includes(event.eventType))
      .filter(event => !(from && timeOf(event, 'end') <= Date.parse(from)))
      .filter(event => !(to && timeOf(event, 'start') >= Date.parse(to)))
    const listed = page('items', found, query, Math.min(2500, Number(query.get('maxResults') ?? 250)))
    return { summary: calendarId, ...listed }
  }

  return {
    documents,
    spreadsheets,
    files,
    events,
    calendars,
    presentations,
    /** The description of an interface, for which no sign-in is needed. */
    description: (where: string): object | undefined => DISCOVERY[where],
    /** Answers a request; undefined if the address belongs to another product. */
    answer(path: string, ask: Ask): object | null | undefined {
      const [, product, rest = ''] = /^\/(docs|sheets)\/(.+)$/.exec(path) ?? []
      if (product) return product === 'docs' ? docs(rest, ask) : sheets(rest, ask)
      const [, presentation] = /^\/slides\/v1\/presentations\/([^/:]+)$/.exec(path) ?? []
      if (presentation) return presentations.get(presentation) ?? notFound()
      if (path.startsWith('/drive/')) return drive(path.slice(1), ask)
      return path.startsWith('/calendar/') ? calendar(path.slice(1), ask) : undefined
    },
  }
}

/** An event after a change. What isn't named of its times stays, and an hour can't stand beside a whole day. */
function patched(event: Readonly<Record<string, unknown>>, body: Readonly<Record<string, unknown>> = {}) {
  const times = ['start', 'end'].flatMap(field => {
    if (!body[field]) return []
    const { date, dateTime, ...others }: Record<string, unknown> = { ...Object(event[field]), ...body[field] }
    if (date && dateTime) throw new Refusal(400, `Invalid ${field} time.`)
    return [[field, { ...others, ...(date ? { date } : { dateTime }) }]]
  })
  return { ...event, ...body, ...Object.fromEntries(times) }
}

/** When an event begins or ends; NaN if it doesn't say that. */
function timeOf(event: Readonly<Record<string, unknown>>, field: 'start' | 'end'): number {
  const { dateTime, date } = (event[field] ?? {}) as { dateTime?: string; date?: string }
  return Date.parse(dateTime ?? `${date}T00:00`)
}

function notFound(message = 'Requested entity was not found.'): never {
  throw new Refusal(404, message)
}

/** What Drive tells of a file or a person unless it is asked for more. */
const USUAL = 'kind,id,name,mimeType,type,role'

const masked = (record: object, fields?: string | null): object =>
  fields === '*'
    ? record
    : Object.fromEntries(
        Object.entries(record).filter(([name]) => (fields || USUAL).split(',').includes(name)),
      )

/** In the text of a document: where a table or one of its cells begins. It has a place, but no text. */
export const CELL = '▯'

/** In the text of a document: what was put in with “@” or is only suggested, each as a single sign. */
export const CHIPS: Readonly<Record<string, object>> = {
  '☺': { person: { personProperties: { name: 'Anna Smith', email: 'anna@example.org' } } },
  '◷': { dateElement: { dateElementProperties: { displayText: '4 Jan 2027' } } },
  '✎': { textRun: { content: '✎', suggestedInsertionIds: ['s1'] } },
}

const elementsIn = (content: string, from: number): object[] => {
  let startIndex = from
  return (content.match(/[☺◷✎]|[^☺◷✎]+/g) ?? []).map(text => {
    const place = { startIndex, endIndex: startIndex + text.length }
    startIndex = place.endIndex
    return { ...place, ...(CHIPS[text] ?? { textRun: { content: text } }) }
  })
}

/** The paragraphs of a document, each with its place. */
function paragraphsOf(text: string): object[] {
  let startIndex = 1
  return (text.match(/▯|[^▯\n]*\n|[^▯\n]+$/g) ?? []).flatMap(content => {
    const place = { startIndex, endIndex: startIndex + content.length }
    startIndex = place.endIndex
    if (content === CELL) return []
    return [{ ...place, paragraph: { elements: elementsIn(content, place.startIndex) } }]
  })
}

interface GridRange {
  readonly sheetId?: number
  readonly startRowIndex?: number
  readonly endRowIndex?: number
  readonly startColumnIndex?: number
  readonly endColumnIndex?: number
}

/** The first sheet has the number 0, and all others have one that nobody could guess. */
const sheetIdAt = (at: number) => (at === 0 ? 0 : 7_000_000 + at)

const titleOf = (sheets: Sheets, sheetId = 0): string =>
  Object.keys(sheets).find((_, at) => sheetIdAt(at) === sheetId) ?? notFound(`No grid with id: ${sheetId}`)

/** The cells of a range that is given by numbers, up to the column Z, and the range as people write it. */
function valuesAt(sheets: Sheets, range: GridRange, isAsEntered: boolean): object {
  const { sheetId, startRowIndex = 0, endRowIndex = 1000, startColumnIndex = 0, endColumnIndex = 26 } = range
  const title = titleOf(sheets, sheetId)
  const values = (sheets[title] ?? [])
    .slice(startRowIndex, endRowIndex)
    .map(row => row.slice(startColumnIndex, endColumnIndex).map(cell => shown(cell, isAsEntered)))
  const [from, to] = [startColumnIndex + 1, endColumnIndex].map(column => String.fromCharCode(64 + column))
  const where = `${title}!${from}${startRowIndex + 1}:${to}${endRowIndex}`
  return { range: where, ...(values.length > 0 && { values }) }
}

interface Range {
  readonly startIndex: number
  readonly endIndex: number
}

/** Changes a document, and answers what it says of that. Replacing nothing is no error. */
function change(document: { text: string }, request: Request): object {
  const { containsText: { text = '' } = {}, replaceText = '' } = request.replaceAllText ?? {}
  if (!request.replaceAllText) document.text = changed(document.text, [request])
  const occurrencesChanged = text ? document.text.split(text).length - 1 : 0
  if (text) document.text = document.text.replaceAll(text, replaceText)
  if (!request.replaceAllText) return {}
  return { replaceAllText: occurrencesChanged > 0 ? { occurrencesChanged } : {} }
}

interface Request {
  readonly replaceAllText?: {
    readonly containsText?: { readonly text?: string }
    readonly replaceText?: string
  }
  readonly insertText?: { readonly text?: string; readonly location: { readonly index: number } }
  readonly deleteContentRange?: { readonly range: Range }
}

/**
 * Changes a document. If one of the requests is refused, none counts. Places begin at 1, and the last line break can't
 * be removed.
 */
function changed(text: string, requests: readonly Request[]): string {
  return requests.reduce((before, { insertText, deleteContentRange: { range } = {} }) => {
    const to = range?.endIndex ?? insertText?.location.index ?? 0
    const from = range?.startIndex ?? to
    if (to > before.length) {
      const limit = `less than the end index of the referenced segment, ${before.length + 1}`
      throw new Refusal(400, `Invalid requests[0]: Index ${to} must be ${limit}.`)
    }
    if (range && before.slice(from - 1, to).includes(`\n${CELL}`)) {
      throw new Refusal(400, 'Invalid requests[0].deleteContentRange: Invalid deletion range.')
    }
    if (!range && !insertText?.text) throw new Refusal(400, 'Invalid requests[0].insertText: Text is empty.')
    return before.slice(0, from - 1) + (insertText?.text ?? '') + before.slice(to - 1)
  }, text)
}

/**
 * The sheet that a range means. A title needs quotes if it could be a cell. Cells without a title belong to the first
 * sheet.
 */
function sheetIn(sheets: Sheets, range: string): string {
  const [, quoted, plain = ''] = /^(?:'((?:[^']|'')+)'|([^!]+))(?:!|$)/.exec(range) ?? []
  const isCell = /^[A-Z]+\d*(:[A-Z]+\d*)?$/.test(plain)
  const title = quoted?.replaceAll("''", "'") ?? (isCell ? Object.keys(sheets)[0] : plain)
  if (title === undefined || !(title in sheets)) throw new Refusal(400, `Unable to parse range: ${range}`)
  return title
}

interface Cells {
  readonly row: number
  readonly column: number
  readonly toRow: number
  readonly toColumn: number
}

/**
 * The cells of a range, such as B3, B3:C4, B:C or 3:4, with or without a sheet's title. If it has none, it means the whole
 * sheet.
 */
function cellsIn(range: string): Cells {
  const [, from = '', to] = /(?:^|!)([A-Z]{1,3}\d*|\d+(?=:))(?::([A-Z]*\d*))?$/.exec(range) ?? []
  const columnIn = (cell: string) =>
    [...cell.replace(/\d/g, '')].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0)
  const rowIn = (cell: string) => Number(cell.replace(/\D/g, ''))
  const end = to ?? from
  return {
    row: Math.max(0, rowIn(from) - 1),
    column: Math.max(0, columnIn(from) - 1),
    toRow: rowIn(end) || Infinity,
    toColumn: columnIn(end) || Infinity,
  }
}

/** Writes values into a range, and refuses those that don't fit. */
function written(rows: readonly unknown[][], values: readonly unknown[][], at: Cells): unknown[][] {
  const all = rows.map(row => [...row])
  values.forEach((row, down) => {
    row.forEach((cell, right) => {
      const [y, x] = [at.row + down, at.column + right]
      if (y >= at.toRow || x >= at.toColumn) {
        throw new Refusal(400, `Requested writing within range, but tried writing to row [${y + 1}]`)
      }
      while (all.length <= y) all.push([])
      const line = all[y] ?? []
      while (line.length < x) line.push('')
      if (cell !== null) line[x] = cell
    })
  })
  return all
}

/**
 * Rows below the table that begins at a cell, or below the last one of a sheet. They overwrite what stands there unless it moves.
 * A row with an unticked box alone belongs to the table.
 */
function appended(rows: unknown[][], values: unknown[][], { row, toRow }: Cells, isInserted: boolean) {
  const gap = rows.findIndex((cells, at) => at >= row && cells.every(cell => cell === ''))
  const end = toRow === Infinity || gap < 0 ? rows.length : gap
  return [...rows.slice(0, end), ...values, ...rows.slice(end + (isInserted ? 0 : values.length))]
}

/** A cell as Google tells it. What formulas come to isn't worked out here. */
const shown = (cell: unknown, isAsEntered: boolean): unknown => {
  // Boxes are shown as words.
  if (typeof cell === 'boolean' && !isAsEntered) return String(cell).toUpperCase()
  if (typeof cell !== 'object' || !cell) return cell
  const { formula, typed, comesTo = '300' } = cell as { formula?: string; typed?: string; comesTo?: string }
  return typed ?? (isAsEntered ? formula : comesTo)
}

/** The rows without what stands in these cells. Google doesn't tell of empty rows at the end. */
function cleared(rows: readonly unknown[][], { row, toRow, column, toColumn }: Cells): unknown[][] {
  const left = rows.map((cells, y) =>
    cells.map((cell, x) => (y >= row && y < toRow && x >= column && x < toColumn ? '' : cell)),
  )
  return left.slice(0, left.findLastIndex(cells => cells.some(cell => cell !== '')) + 1)
}

function entered(cell: unknown, option: string): unknown {
  if (typeof cell === 'object' && cell !== null) throw new Refusal(400, 'Invalid values[0][0]: struct_value')
  // What is null stays as it was.
  if (cell === null || typeof cell === 'boolean') return cell
  const [, kept, lost = ''] = /^(-?\d{15})(\d+)$/.exec(String(cell)) ?? []
  if (kept && (option === 'USER_ENTERED' || typeof cell === 'number')) return kept + '0'.repeat(lost.length)
  if (option !== 'USER_ENTERED' || typeof cell !== 'string') return String(cell ?? '')
  if (cell.startsWith('=')) return { formula: cell }
  if (cell.startsWith("'")) return cell.slice(1)
  if (/^[+0]\d+$/.test(cell)) return String(Number(cell))
  if (/^[+-].*\p{L}/u.test(cell)) return '#ERROR!'
  // Days, shares and amounts in the sheet's own language.
  return /^(\d{4}-\d\d-\d\d|[\d.,]+ ?%?)$/.test(cell) ? { typed: cell } : cell
}

function page(field: string, all: readonly object[], query: URLSearchParams, size: number): object {
  const from = Number(query.get('pageToken') ?? 0)
  const isLast = from + size >= all.length
  return { [field]: all.slice(from, from + size), ...(!isLast && { nextPageToken: String(from + size) }) }
}
