import { address } from '../../../frame/addresses/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import type { ParamDef } from './capability.ts'

/**
 * Parameters for which the target that was chosen in a step can be used. Documents and spreadsheets aren't here, since
 * they have clients of their own.
 */
const TARGETS: readonly string[] = [
  'fileId',
  'messageId',
  'eventId',
  'calendarId',
  'presentationId',
  'pageId',
  'credentialId',
  'id',
  'resourceId',
]

export const isTargetParam = ({ name }: ParamDef): boolean => TARGETS.includes(name)

/** The value of a parameter of the path, if the instruction has one. */
export function extractParamValue(
  param: ParamDef,
  instruction: string,
  targetResourceId?: string,
): string | undefined {
  if (targetResourceId && isTargetParam(param)) return targetResourceId
  const named = valueAfter(param.name, '[^\\s,;]+', instruction)?.replace(/["']|\.$/g, '')
  if (named) return idInAddress(named) ?? named
  // Only calendars have a default. Their ids look like any other word, so they aren't looked for in the text.
  if (param.default !== undefined) return String(param.default)
  return /id$/i.test(param.name) ? (idInAddress(instruction) ?? longTokenIn(instruction)) : undefined
}

const hostOf = (address: string) => new URL(address).host.replaceAll('.', '\\.')
const EDITOR = new RegExp(
  `(?:${hostOf(address('google-editors'))}|${hostOf(address('google-drive'))})/[^/\\s]+/d/([\\w-]+)`,
  'i',
)

/** The id in the address of a document, as copied from the browser. */
const idInAddress = (text: string) => EDITOR.exec(text)?.[1]

/** A long word that can only be an id. Those of Microsoft may end in "=". */
const longTokenIn = (text: string) => /\b[\w-]{20,}(?:\b|(?==))={0,2}/.exec(text)?.[0]

/** Parameters whose values can contain blanks and quoted text. */
const SEARCHES: readonly string[] = ['q', 'query', 'filter', '$filter', '$search', 'orderBy', '$orderby']

export function queryValueIn({ name }: ParamDef, instruction: string): string | undefined {
  if (!SEARCHES.includes(name)) return valueAfter(name, '[^\\s,;]+', instruction)?.replace(/["']/g, '')
  const search = valueAfter(
    name,
    '"[^"\\n]+"(?=[\\s,;.]|$)|[^\\n;]+?(?=,?\\s+[$\\w]+:\\s|;|\\n|$)',
    instruction,
  )
  return search?.replace(/^"(.*)"$/, '$1')
}

/**
 * The value that follows a name, as in "file id: 1AbC" for `fileId`. The name must not be the end of another word, as
 * "id" is in "paid"; in "messageId" it counts.
 */
function valueAfter(name: string, value: string, text: string): string | undefined {
  const spelled = name.replace(/\$/g, '\\$&').replace(/[A-Z]/g, '[_\\s]?$&')
  const begins = '(?:(?<![a-z\\d])|(?-i:(?<=[a-z\\d])(?=[A-Z])))'
  return new RegExp(`${begins}${spelled}[:\\s]+(${value})`, 'i').exec(text)?.[1]
}

const TITLE = 'titled|title|named|name|called|summary'
const TEXT = 'text|content|message'

/** The values for a body's fields that the instruction contains. */
export function bodyFieldsIn(names: readonly string[], instruction: string): Record<string, unknown> {
  const fields: Record<string, unknown> = {}
  for (const name of names) {
    const value = fieldIn(name.toLowerCase(), instruction)
    if (value !== undefined) fields[name] = value
  }
  // The end is filled in last, since some services list it before the start.
  const { start, end } = fields
  if (start && !end && names.includes('end')) fields.end = anHourAfter(start as Time)
  return fields
}

function fieldIn(name: string, instruction: string): unknown {
  if (['title', 'name', 'summary'].includes(name)) return wordsAfter(TITLE, ',|\\s+\\w+:\\s', instruction)
  if (name === 'text') return wordsAfter(TEXT, '$', instruction)
  return name === 'start' || name === 'end' ? timeAfter(name, instruction) : undefined
}

/** The text that follows one of these names: in quotes, or else up to the end of the line or to what `stop` matches. */
function wordsAfter(names: string, stop: string, text: string): string | undefined {
  const quoted = `["'“](.+?)["'”](?!\\w)`
  const [, inQuotes, plain] =
    new RegExp(`(?:${names})[:\\s]+(?:${quoted}|(.+?)(?=${stop}|\\n|$))`, 'i').exec(text) ?? []
  return (inQuotes ?? plain)?.trim()
}

interface Time {
  readonly dateTime: string
  readonly timeZone: 'UTC'
}

function timeAfter(name: string, text: string): Time | undefined {
  const [, day = '', hour = ''] =
    new RegExp(`${name}[:\\s]+([\\dTZ:.+-]{10,})(\\s\\d\\d?:[\\dZ:+-]+)?`, 'i').exec(text) ?? []
  return day ? inUtc((day + hour).replace(/[.:]$/, '')) : undefined
}

export const isDay = (written: string): boolean => /^\d{4}-\d\d-\d\d$/.test(written)

/** A time in Greenwich time. If it has no offset, it is read as the time on the user's own clock. */
export function inUtc(written: string): Time {
  const time = new Date(isDay(written) ? `${written}T00:00` : written)
  // “04.03.2026” would be read as a day in April, and “4 March” as one of 2001.
  if (Number.isNaN(time.getTime()) || !/^\s*\d{4}\b/.test(written)) {
    throw new ExplainedError(`“${written}” is no time. Write one such as 2026-03-04T09:00.`)
  }
  return { dateTime: /Z$/i.test(written) ? written : time.toISOString(), timeZone: 'UTC' }
}

const anHourAfter = ({ dateTime }: Time): Time => ({
  dateTime: new Date(Date.parse(dateTime) + 3_600_000).toISOString(),
  timeZone: 'UTC',
})
