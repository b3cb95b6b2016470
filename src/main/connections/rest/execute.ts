import { ExplainedError } from '../../errors/index.ts'
import { getText } from '../../http/index.ts'
import { nameOfService } from '../catalogue.ts'
import { carryOut } from '../refusals.ts'
import type { Capability, ParamDef } from './capability.ts'
import { extractParamValue, fieldsIn, inUtc, isTarget, queryValueIn } from './inText.ts'

/** Values by the names of parameters and of the body's fields. */
export type Input = Readonly<Record<string, unknown>>

/** Sent with certain capabilities, whatever the instruction says. */
const CAPABILITY_QUERY_DEFAULTS: Readonly<Record<string, Input>> = {
  'files.list': {
    pageSize: '20',
    fields: 'nextPageToken,files(id,name,mimeType,modifiedTime,size)',
    orderBy: 'modifiedTime desc',
  },
  'conferenceRecords.list': { pageSize: '20' },
}

/** Carries out one operation with all that it needs, and fails where the service refuses it. */
export const executeCapability = (capability: Capability, input: Input, token: string): Promise<unknown> =>
  carryOut(capability.id, httpRequest(requestWith(capability, input), token))

/** What an operation is carried out with: the values that are given, such as by a model, or else the instruction's. */
export function inputFor(
  { id, pathParams, queryParams, bodySchema }: Capability,
  instruction: string,
  targetResourceId?: string,
  given: Input = {},
): Input {
  const target = pathParams.findLast(isTarget)
  const found = [
    ...pathParams.map(param => [
      param.name,
      extractParamValue(param, instruction, param === target ? targetResourceId : undefined),
    ]),
    ...queryParams
      .filter(({ name }) => !(name in defaultsOf(id)))
      .map(param => [param.name, queryValueIn(param, instruction)]),
    ...Object.entries(fieldsIn(Object.keys(bodySchema?.properties ?? {}), instruction)),
  ]
  return { ...Object.fromEntries(found.filter(([, value]) => value !== undefined)), ...given }
}

const defaultsOf = (id: string): Input =>
  CAPABILITY_QUERY_DEFAULTS[id.split('/')[0] ?? ''] ?? CAPABILITY_QUERY_DEFAULTS[id] ?? {}

const MONTH_MS = 30 * 24 * 3_600_000

/** What users don't expect of a list unless they ask for it: the trash, and the events of former years. */
function narrowed(id: string, given: Input): Input {
  const input = withOffsets(given)
  const { q } = input
  if (id === 'files.list' && !/\btrashed\b/.test(String(q))) {
    return { ...input, q: q ? `(${q}) and trashed=false` : 'trashed=false' }
  }
  const now = new Date().toISOString()
  if (id === 'me.events.list') {
    const { startDateTime = now } = input
    const endDateTime = new Date(Date.parse(String(startDateTime)) + MONTH_MS).toISOString()
    return { startDateTime, endDateTime, $orderby: 'start/dateTime', ...input }
  }
  // Otherwise a series is listed at its first date only.
  if (id !== 'events.list' || 'updatedMin' in input || String(input.singleEvents) === 'false') return input
  const isOfSomeTime = 'timeMin' in input || 'timeMax' in input
  return { ...(!isOfSomeTime && { timeMin: now }), singleEvents: true, orderBy: 'startTime', ...input }
}

const SPANS = ['timeMin', 'timeMax', 'updatedMin', 'startDateTime', 'endDateTime']

/** Services refuse a time without an offset, or take it for one in Greenwich. */
function withOffsets(given: Input): Input {
  const input = { ...given, ...spanIn(String(given.$filter ?? '')) }
  const times = SPANS.filter(name => input[name]).map(name => [name, inUtc(String(input[name])).dateTime])
  return { ...input, ...Object.fromEntries(times) }
}

const TIME_IN_FILTER = /\b(?:start|end)\/dateTime\s+(g|l)[et]\s+'([^']+)'(\s+and\s+)?/g

/** A span that stands in a filter, and would be held against the first date of each series. */
function spanIn(filter: string): Input {
  const times = [...filter.matchAll(TIME_IN_FILTER)]
  if (times.length === 0) return {}
  const [startDateTime, endDateTime] = ['g', 'l'].map(sign => times.find(([, than]) => than === sign)?.[2])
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

/** Fails when something is missing without which the service would refuse the request, or do something else. */
export const requestWith = (capability: Capability, input: Input): CapabilityRequest =>
  requestFor(capability, narrowed(capability.id, input))

/** The same for exactly what is given. */
export function requestFor(capability: Capability, input: Input): CapabilityRequest {
  const { id, platformId, httpMethod: method, baseUrl, headers, queryParams, bodySchema } = capability
  // The list of events has a series at its first date only.
  const isSpan = id === 'me.events.list' && input.startDateTime
  const { path, missing } = substitutePath(isSpan ? 'me/calendarView' : capability.path, input)
  if (missing.length > 0) throw missingFrom('path parameters', missing)
  const query = buildQueryString(queryParams, input, defaultsOf(id))
  const address = `${baseUrl}/${path.replace(/^\//, '')}${query}`
  const request = { service: nameOfService(platformId), method, address, headers }
  if (method === 'GET' || method === 'DELETE') return request
  const body = buildRequestBody(capability, input)
  const isEmpty = Object.keys(body).length === 0 && !queryParams.some(({ name }) => name in input)
  // The service would report that it has changed something.
  if (isEmpty && bodySchema && method !== 'POST') throw missingFrom('fields', ['what to change'])
  return { ...request, body }
}

const missingFrom = (place: string, names: readonly string[]) =>
  new ExplainedError(`Missing required ${place}: ${names.join(', ')}. Include them in the instruction.`)

/** Fills the places of a path. The names of those without a value are `missing`. */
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
      // Microsoft refuses most searches that don't stand in quotes.
      const text = name === '$search' ? String(each).replace(/^[^"].*/, '"$&"') : String(each)
      return `${encodeURIComponent(name)}=${encodeURIComponent(text)}`
    }),
  )
  return pairs.length > 0 ? `?${pairs.join('&')}` : ''
}

export function buildRequestBody({ id, bodySchema }: Capability, input: Input): Input {
  const { properties = {}, required = [] } = bodySchema ?? {}
  const missing = required.filter(name => !(name in input))
  if (missing.length > 0) throw missingFrom('fields', missing)
  const fields = Object.fromEntries(Object.entries(input).filter(([name]) => name in properties))
  const [, part] = id.split('/')
  return part ? { requests: [{ [part]: fields }] } : fields
}

/** The answer's JSON, or its text where it isn't any. */
export async function httpRequest(request: CapabilityRequest, token: string): Promise<unknown> {
  const { service, method, address, headers, body } = request
  const authorized = { ...headers, authorization: `Bearer ${token}` }
  const text = await getText(address, { service, method, headers: authorized, json: body })
  try {
    return JSON.parse(text)
  } catch {
    // A hotel's network, say, has answered in its place. A file that is exported may be a page itself.
    if (!/^\s*<(!doctype )?html/i.test(text) || address.includes('mimeType=')) return text
    throw new ExplainedError(
      `${service} answered with a web page. Check your connection to the internet, then try again.`,
    )
  }
}
