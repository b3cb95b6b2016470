import { address } from '../../addresses/index.ts'
import { ExplainedError } from '../../errors/index.ts'
import type { ParamDef } from './capability.ts'

/** What a step's chosen target stands for. Documents and spreadsheets have clients of their own. */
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

export const isTarget = ({ name }: ParamDef): boolean => TARGETS.includes(name)

/** The value of a part of the path, if the instruction has one. */
export function extractParamValue(
  param: ParamDef,
  instruction: string,
  targetResourceId?: string,
): string | undefined {
  if (targetResourceId && isTarget(param)) return targetResourceId
  const named = valueAfter(param.name, '[^\\s,;]+', instruction)?.replace(/["']|\.$/g, '')
  if (named) return idInAddress(named) ?? named
  // A calendar, the only one with a default, has an id that can't be told from other words.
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

/** Ids of Microsoft's end in "=". */
const longTokenIn = (text: string) => /\b[\w-]{20,}(?:\b|(?==))={0,2}/.exec(text)?.[0]

/** They hold blanks and quoted text. */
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
 * What stands after a name, as in "file id: 1AbC" for `fileId`. Words that only end like it, as "paid" does in "id",
 * don't name it; "messageId" does.
 */
function valueAfter(name: string, value: string, text: string): string | undefined {
  const spelled = name.replace(/\$/g, '\\$&').replace(/[A-Z]/g, '[_\\s]?$&')
  const begins = '(?:(?<![a-z\\d])|(?-i:(?<=[a-z\\d])(?=[A-Z])))'
  return new RegExp(`${begins}${spelled}[:\\s]+(${value})`, 'i').exec(text)?.[1]
}

const TITLE = 'titled|title|named|name|called|summary'
const TEXT = 'text|content|message'

/** The values of a body's fields that can be read out of an instruction. */
export function fieldsIn(names: readonly string[], instruction: string): Record<string, unknown> {
  const fields: Record<string, unknown> = {}
  for (const name of names) {
    const value = fieldIn(name.toLowerCase(), instruction)
    if (value !== undefined) fields[name] = value
  }
  // Some services list the end before the start.
  const { start, end } = fields
  if (start && !end && names.includes('end')) fields.end = anHourAfter(start as Time)
  return fields
}

function fieldIn(name: string, instruction: string): unknown {
  if (['title', 'name', 'summary'].includes(name)) return wordsAfter(TITLE, ',|\\s+\\w+:\\s', instruction)
  if (name === 'text') return wordsAfter(TEXT, '$', instruction)
  return name === 'start' || name === 'end' ? timeAfter(name, instruction) : undefined
}

/** In quotes, or else up to the end of the line or what `stop` describes. */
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

/** Without an offset, it is the time on the user's own clock. */
export function inUtc(written: string): Time {
  const isDay = /^\d{4}-\d\d-\d\d$/.test(written)
  const time = new Date(isDay ? `${written}T00:00` : written)
  if (Number.isNaN(time.getTime())) {
    throw new ExplainedError(`“${written}” is no time. Write one such as 2026-03-04T09:00.`)
  }
  return { dateTime: /Z$/i.test(written) ? written : time.toISOString(), timeZone: 'UTC' }
}

const anHourAfter = ({ dateTime }: Time): Time => ({
  dateTime: new Date(Date.parse(dateTime) + 3_600_000).toISOString(),
  timeZone: 'UTC',
})
