import { randomUUID } from 'node:crypto'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { getText } from '../../../frame/http/index.ts'
import { nameOfService } from '../catalogue.ts'
import { nameContains } from '../google/files.ts'
import { namingRefusal } from '../refusals.ts'
import type { Capability, ParamDef } from './capability.ts'
import { bodyFieldsIn, extractParamValue, inUtc, isDay, isTargetParam, queryValueIn } from './inText.ts'

/** Values by the names of parameters and of the body's fields. */
export type Input = Readonly<Record<string, unknown>>

/** What is told of a file that was changed, with the link to it. */
const OF_FILE = { fields: 'id,name,mimeType,modifiedTime,webViewLink' }

/** Values that are always sent with certain capabilities. */
const CAPABILITY_QUERY_DEFAULTS: Readonly<Record<string, Input>> = {
  'files.list': {
    pageSize: '20',
    fields: 'nextPageToken,files(id,name,mimeType,createdTime,modifiedTime,size,webViewLink)',
    orderBy: 'modifiedTime desc',
  },
  'files.copy': OF_FILE,
  'files.create': OF_FILE,
  'files.update': OF_FILE,
  'conferenceRecords.list': { pageSize: '20' },
}

/** Carries out an operation. Fails if a value is missing, or if the service refuses. */
export const executeCapability = (capability: Capability, input: Input, token: string): Promise<unknown> =>
  namingRefusal(capability.id, httpRequest(requestWith(capability, input), token))

/**
 * The values for an operation. Those that are given come first, such as from a model; the others are looked for in the
 * instruction.
 */
export function inputFor(
  capability: Capability,
  instruction: string,
  targetResourceId?: string,
  given: Input = {},
): Input {
  const { pathParams, queryParams, bodySchema } = capability
  const target = pathParams.findLast(isTargetParam)
  const found = [
    ...pathParams.map(param => [
      param.name,
      extractParamValue(param, instruction, param === target ? targetResourceId : undefined),
    ]),
    ...queryParams
      .filter(({ name }) => !(name in defaultsOf(capability)))
      .map(param => [param.name, queryValueIn(param, instruction)]),
    ...Object.entries(bodyFieldsIn(Object.keys(bodySchema?.properties ?? {}), instruction)),
  ]
  // Small models leave fields blank. In an address, that would replace what is usual there.
  const isBlank = (name: string) =>
    ['', null].includes(given[name] as null) && !bodySchema?.properties?.[name]
  return {
    ...Object.fromEntries(found.filter(([, value]) => value !== undefined)),
    ...Object.fromEntries(Object.entries(given).filter(([name]) => !isBlank(name))),
  }
}

const defaultsOf = ({ id, platformId }: Capability): Input =>
  CAPABILITY_QUERY_DEFAULTS[id.split('/')[0] ?? ''] ??
  CAPABILITY_QUERY_DEFAULTS[id] ??
  // Drive leaves out most of what it knows, such as who may see a file, and refuses comments without this.
  (platformId === 'google_drive' ? { fields: '*' } : {})

const MONTH_MS = 30 * 24 * 3_600_000

/**
 * Leaves out of a list what users don't expect there: the trash, and events of past years. Both can still be asked for.
 */
function narrowed(id: string, given: Input): Input {
  const input = withOffsets({ ...given, ...withNeeded(id, given) })
  const { q } = input
  if (id === 'files.list') {
    const words = q ? fileQuery(String(q)) : ''
    const isWhole = /\btrashed\b/.test(words)
    const search = isWhole ? words : [words && `(${words})`, 'trashed=false'].filter(Boolean).join(' and ')
    // Google doesn't sort what it finds by words inside files.
    return { ...input, q: search, ...(/\bfullText\b/.test(words) && { orderBy: [] }) }
  }
  if (input.conferenceData) return withOwnCall(input, id === 'events.insert')
  if (id === 'me.messages.list') return newestFirst(input)
  if (id === 'me.drive.root.children.list') return inAllFolders(input)
  if (id.startsWith('me.') && (input.body || input.message || input.isOnlineMeeting)) return asSent(input)
  const now = new Date().toISOString()
  if (id === 'me.events.list') {
    const isPast = Date.parse(String(input.endDateTime)) <= Date.parse(now)
    const first = isPast ? new Date(Date.parse(String(input.endDateTime)) - MONTH_MS).toISOString() : now
    const { startDateTime = first } = input
    const endDateTime = new Date(Date.parse(String(startDateTime)) + MONTH_MS).toISOString()
    return { startDateTime, endDateTime, $orderby: 'start/dateTime', ...input }
  }
  // Without this, a series of events is only listed at its first date.
  if (id !== 'events.list' || 'updatedMin' in input || String(input.singleEvents) === 'false') return input
  // Without a beginning, the list would start with the oldest event there is.
  const isPast = Date.parse(String(input.timeMax)) <= Date.parse(now)
  return { ...(!isPast && { timeMin: now }), singleEvents: true, orderBy: 'startTime', ...input }
}

/** What tells deleted mail, drafts and whole days from others, also where a model wants other fields alone. */
const NEEDED: Readonly<Record<string, readonly string[]>> = {
  'me.messages.list': ['parentFolderId', 'isDraft'],
  'me.events.list': ['isAllDay'],
}

function withNeeded(id: string, { $select }: Input): Input {
  const wanted = String($select ?? '')
    .split(',')
    .map(name => name.trim())
    .filter(Boolean)
  const needed = wanted.length > 0 ? NEEDED[id] : undefined
  return needed ? { $select: [...new Set([...wanted, ...needed])].join(',') } : {}
}

/**
 * Microsoft gives filtered mails from the oldest on, and sorts them only by what the filter begins with. A search can't be
 * sorted.
 */
function newestFirst(input: Input): Input {
  const { $filter, $search, $orderby = 'receivedDateTime desc' } = input
  if ($search) return { ...input, $orderby: [] }
  if (!$filter) return input
  const isSortable =
    !/^\s*receivedDateTime\b/.test(String($filter)) && /^receivedDateTime\b/.test(String($orderby))
  const any = 'receivedDateTime ge 1900-01-01T00:00:00Z'
  return { ...input, $orderby, ...(isSortable && { $filter: `${any} and (${$filter})` }) }
}

const BY_NAME =
  /^\s*(?:(?:contains|startswith)\(\s*(?:name|tolower\(name\))\s*,\s*|name\s+eq\s+)'((?:[^']|'')+)'\s*\)?\s*$/i

/** Microsoft's list has only what lies in no folder, so a file that is wanted by its name is searched for. */
function inAllFolders(input: Input): Input {
  const [, named] = BY_NAME.exec(String(input.$filter ?? '')) ?? []
  return named ? { ...input, $filter: [], named } : input
}

/** Without a name for who holds the meeting, Microsoft makes no link to it. */
const TEAMS = { onlineMeetingProvider: 'teamsForBusiness' }

/** A mail or an event whose text has no mark-up: as HTML it would arrive as one block. */
function asSent(input: Input): Input {
  const plain = (body: unknown): unknown => {
    const { contentType, content } = (body ?? {}) as {
      readonly contentType?: string
      readonly content?: string
    }
    const isPlain = /^html$/i.test(contentType ?? '') && !/<[a-z!/][^>]*>|&#?\w+;/i.test(content ?? '')
    return isPlain ? { ...(body as object), contentType: 'Text' } : body
  }
  const { body, message } = input
  const ofMessage = message as Input | undefined
  return {
    ...input,
    ...(input.isOnlineMeeting === true && TEAMS),
    ...(body !== undefined && { body: plain(body) }),
    ...(ofMessage?.body !== undefined && { message: { ...ofMessage, body: plain(ofMessage.body) } }),
  }
}

/**
 * An event with a request for its video call. Google ignores one without the version, or with an id that it has seen before, and
 * models write the same one each time.
 */
function withOwnCall({ conferenceData, ...input }: Input, isNew: boolean): Input {
  // Small models send the empty form of whatever they are offered.
  if (!/:("[^"]|true|\d)/.test(JSON.stringify({ conferenceData }))) return input
  const { createRequest, conferenceId } = conferenceData as {
    readonly createRequest?: object
    readonly conferenceId?: string
  }
  // A call that is there stays as it is.
  if (conferenceId && !isNew) return input
  const { conferenceSolutionKey = { type: 'hangoutsMeet' } } = (createRequest ?? {}) as Input
  const request = { conferenceSolutionKey, requestId: randomUUID() }
  return { ...input, conferenceData: { createRequest: request }, conferenceDataVersion: 1 }
}

const ENDS = ['timeMax', 'endDateTime']
const SPANS = [...ENDS, 'timeMin', 'updatedMin', 'startDateTime']

/**
 * Google's Drive refuses mere words, which models write as they do in every other search, and values in double quotes.
 */
function fileQuery(words: string): string {
  const query = words.replace(
    /(\bcontains|[=<>])(\s*)"((?:[^"\\]|\\.)*)"/g,
    (_, than, gap, value: string) =>
      `${than}${gap}'${value.replace(/\\"/g, '"').replace(/(?<!\\)'/g, "\\'")}'`,
  )
  return /[=<>]|\bcontains '|' in \w|\bhas \{|\bsharedWithMe\b/.test(query) ? query : nameContains(words)
}

/** Adds the offset from Greenwich to times. Without one, services refuse them or read them as Greenwich time. */
function withOffsets(given: Input): Input {
  const input = { ...given, ...spanIn(String(given.$filter ?? '')) }
  const times = SPANS.filter(name => input[name]).map(name => {
    const time = String(input[name])
    // “To Friday” includes Friday.
    return [name, inUtc(ENDS.includes(name) && isDay(time) ? `${time}T24:00` : time).dateTime]
  })
  const searches = ['q', '$filter'].flatMap(name =>
    typeof input[name] === 'string' ? [[name, withInstants(input[name])]] : [],
  )
  return { ...input, ...Object.fromEntries([...times, ...searches]) }
}

const TIME_IN_SEARCH =
  /\b(\w*Time)(\s*)(ge|gt|le|lt|>=?|<=?)(\s*'?)(\d{4}-\d\d-\d\d(?:T[\d:.]+)?)(?![\d:.TZ+-])/g

/** A search with the user's own days and hours, which would begin in Greenwich. What is up to a day includes it. */
const withInstants = (search: string): string =>
  search.replace(TIME_IN_SEARCH, (_, name, gap, than, quote, time) => {
    const isWithDay = isDay(time) && /^(le|<=)$/.test(than)
    const sign = isWithDay ? than.replace('le', 'lt').replace('=', '') : than
    return `${name}${gap}${sign}${quote}${inUtc(isWithDay ? `${time}T24:00` : time).dateTime}`
  })

const TIME_IN_FILTER = /\b(?:start|end)\/dateTime\s+(g|l)(e|t)\s+'([^']+)'(\s+and\s+)?/g

/** Reads the time span out of a filter. Inside the filter it would be compared with the first date of each series. */
function spanIn(filter: string): Input {
  const times = [...filter.matchAll(TIME_IN_FILTER)]
  if (times.length === 0) return {}
  const [startDateTime, endDateTime] = ['g', 'l'].map(sign => {
    const [, , than, time = ''] = times.find(([, each]) => each === sign) ?? []
    // What is before a day doesn't include it.
    return sign === 'l' && than === 't' && isDay(time) ? `${time}T00:00` : time
  })
  return {
    $filter: filter.replace(TIME_IN_FILTER, '').replace(/\s+and\s*$/, '') || undefined,
    ...(startDateTime && { startDateTime }),
    ...(endDateTime && { endDateTime }),
  }
}

export interface CapabilityRequest {
  readonly service: string
  readonly method: string
  readonly address: string
  readonly headers?: Readonly<Record<string, string>>
  readonly body?: Input
}

/**
 * The request for an operation. Fails if something is missing without which the service would refuse it, or do
 * something else.
 */
export const requestWith = (capability: Capability, input: Input): CapabilityRequest =>
  requestWithExactly(capability, narrowed(capability.id, input))

/** As `requestWith`, but with exactly the values that are given. */
export function requestWithExactly(capability: Capability, input: Input): CapabilityRequest {
  const { id, platformId, httpMethod: method, baseUrl, headers, queryParams, bodySchema } = capability
  // The usual list has a series only at its first date; the calendar's view has each date.
  const isSpan = id === 'me.events.list' && input.startDateTime
  const template = isSpan
    ? 'me/calendarView'
    : input.named
      ? "me/drive/root/search(q='{named}')"
      : capability.path
  const { path, missing } = substitutePath(template, input)
  if (missing.length > 0) throw missingFrom('path parameters', missing)
  const query = buildQueryString(queryParams, input, defaultsOf(capability))
  const address = `${baseUrl}/${path.replace(/^\//, '')}${query}`
  const request = { service: nameOfService(platformId), method, address, headers }
  if (method === 'GET' || method === 'DELETE') return request
  const body = buildRequestBody(capability, input)
  const isEmpty = Object.keys(body).length === 0 && !queryParams.some(({ name }) => name in input)
  // Without this, the service would do nothing and report a success.
  if (isEmpty && bodySchema && method !== 'POST') throw missingFrom('fields', ['what to change'])
  return { ...request, body }
}

const missingFrom = (place: string, names: readonly string[]) =>
  new ExplainedError(`Missing required ${place}: ${names.join(', ')}. Include them in the instruction.`)

/** Puts values into a path. The names of those that are not there are `missing`. */
export function substitutePath(template: string, values: Input): { path: string; missing: string[] } {
  const missing: string[] = []
  const path = template.replace(/\{(\+?)([^}]+)\}/g, (place, isWhole, name) => {
    const value = String(values[name] ?? '')
    const pieces = isWhole ? value.split('/') : [value]
    // Dots would lead to another operation.
    const isGood = value !== '' && !pieces.some(piece => piece === '.' || piece === '..')
    if (isGood) return pieces.map(encodeURIComponent).join('/')
    missing.push(name)
    return place
  })
  return { path, missing }
}

export function buildQueryString(queryParams: readonly ParamDef[], input: Input, defaults: Input): string {
  const given = queryParams.map(({ name, default: usual }) => [name, input[name] ?? defaults[name] ?? usual])
  const pairs = Object.entries({ ...defaults, ...Object.fromEntries(given) }).flatMap(([name, value]) =>
    [value ?? []].flat().map(each => {
      const text = name === '$search' ? quoted(String(each)) : String(each)
      return `${encodeURIComponent(name)}=${encodeURIComponent(text)}`
    }),
  )
  return pairs.length > 0 ? `?${pairs.join('&')}` : ''
}

/** Microsoft refuses most searches without quotes around them, and those inside have to be marked. */
const quoted = (search: string): string =>
  /^"(?:[^"\\]|\\.)*"$/.test(search) ? search : `"${search.replace(/(?<!\\)"/g, '\\"')}"`

export function buildRequestBody({ id, bodySchema }: Capability, input: Input): Input {
  const { properties = {}, required = [] } = bodySchema ?? {}
  const missing = required.filter(name => !(name in input))
  if (missing.length > 0) throw missingFrom('fields', missing)
  // Google says only in words that a person needs an address.
  const isSharing = id === 'permissions.create'
  if (isSharing && /^(user|group)$/.test(String(input.type)) && !input.emailAddress)
    throw new ExplainedError('It isn’t clear with whom this is to be shared. Give their e-mail address.')
  // Small models fill in the address and the domain as well where anybody may read it, and Google takes only what fits.
  const isLeftOut = (value: unknown) => isSharing && value === ''
  const fields = Object.fromEntries(
    Object.entries(input).filter(([name, value]) => name in properties && !isLeftOut(value)),
  )
  const [, part] = id.split('/')
  return part ? { requests: [{ [part]: fields }] } : fields
}

/** A link that opens a file of OneDrive without a sign-in. Models' providers would get it with each list. */
const OPENS_TO_ANYBODY = /^@(microsoft\.graph|content)\.downloadUrl$/

/** Sends a request. Answers the JSON, or the text if it isn't JSON. */
export async function httpRequest(request: CapabilityRequest, token: string): Promise<unknown> {
  const { service, method, address, headers, body } = request
  const authorized = { ...headers, authorization: `Bearer ${token}` }
  const text = await getText(address, { service, method, headers: authorized, json: body })
  try {
    return JSON.parse(text, (name, value) => (OPENS_TO_ANYBODY.test(name) ? undefined : value))
  } catch {
    // A page of HTML comes from something else, such as the network of a hotel. Only an exported file may be one.
    if (!/^\s*<(!doctype )?html/i.test(text) || address.includes('mimeType=')) return text
    throw new ExplainedError(
      `${service} answered with a web page. Check your connection to the internet, then try again.`,
    )
  }
}
