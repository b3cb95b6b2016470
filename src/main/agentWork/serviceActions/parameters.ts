import { addressesBehind } from '../../../contract/texts.ts'
import { firstPart } from '../../frame/text/index.ts'
import { type Action, type Input, wordsInName } from './action.ts'

interface Field {
  /** The field's name, after those of the fields around it. */
  readonly path: string
  /** A single value, or a list of them. */
  readonly value: unknown
  /** The largest index that the field has in a list. */
  readonly place: number
}

/** Fields that say whom something reaches, where it leads, or what it costs. They come first in a question. */
const WEIGHTY =
  /^(account|address|addresses|amount|assignee|attendee|bcc|bic|cc|channel|contact|cost|currency|email|fee|from|guest|iban|invitee|link|member|participant|payee|phone|price|recipient|sender|shared?|to|total|uri|url|user|webhook)s?$/
/**
 * An address with or without its beginning. Without it, it needs two points at least, or it could be the name of a
 * file.
 */
const IS_PLACE = /:\/\/|^\s*(?:[\w-]+\.)+[a-z]{2,}[/?:#]|^\s*(?:[\w-]+\.){2,}[a-z]{2,}\s*$/i
const IS_ADDRESS = /^(?:[^\s@]+@[^\s@]+|https?:\/\/\S+)$/i

/** Fields that contain text. */
export const CONTENT =
  /(body|cells?|comment|content|data|description|html|markdown|message|notes?|rows?|summary|text|values?)s?$/i

const LONGEST_SHOWN = 160
const MOST_OF_A_LIST = 12

/** What an action is done with, a line for each field: nobody may miss in a long text who else gets it. */
export function parametersOf(input: Input, present: Input = {}): string[] {
  const fields = fieldsIn(input)
  const before = new Map(fieldsIn(present).map(({ path, value }) => [path, value]))
  const now = ({ path, value }: Field) => {
    const old = before.get(path)
    return old === undefined || written(old) === written(value) ? '' : ` (now ${shortened(old)})`
  }
  if (fields.length === 0) return ['  (no parameters)']
  const [weighty, others] = [fields.filter(isWeighty), fields.filter(field => !isWeighty(field))]
  const shown = others.filter(({ place }) => place < MOST_OF_A_LIST)
  const more = others.length - shown.length
  return [
    ...weighty.map(field => `${field.path}: ${written(field.value)}${now(field)}`),
    ...shown.map(field => `${field.path}: ${shortened(field.value)}${now(field)}`),
    ...(more > 0 ? [`and ${more.toLocaleString('en')} more in these lists`] : []),
  ].map(line => `  ${plain(line)}`)
}

export function fieldsIn(value: unknown, path = '', place = 0): Field[] {
  if (Array.isArray(value) && value.some(isNested)) {
    return value.flatMap((each, index) => fieldsIn(each, `${path}[${index + 1}]`, Math.max(place, index)))
  }
  if (!isNested(value) || Array.isArray(value)) return [{ path, value, place }]
  const inner = Object.entries(value)
  if (inner.length === 0 && path) return [{ path, value, place }]
  return inner.flatMap(([name, each]) => {
    const known = /^[\p{L}\p{M}\p{N}_$-]+( [\p{L}\p{M}\p{N}_$-]+)*$/u.test(name) ? name : JSON.stringify(name)
    return fieldsIn(each, path ? `${path}.${known}` : known, place)
  })
}

const isNested = (value: unknown): value is object => typeof value === 'object' && value !== null

function isWeighty({ path, value }: Field): boolean {
  const values = [value].flat()
  if (values.length > 0 && values.every(each => IS_ADDRESS.test(String(each)))) return true
  const isText = CONTENT.test(path) && written(value).length > LONGEST_SHOWN
  return !isText && wordsInName(path).some(word => WEIGHTY.test(word))
}

/** Whether something is looked up at an address that the user hasn't named: it could carry away what was read. */
export function leadsAway({ route, input, annotations }: Action, request: string): boolean {
  if (route === 'rest' || annotations?.openWorldHint === false) return false
  return fieldsIn(input)
    .flatMap(({ value }) => value)
    .some(each => typeof each === 'string' && IS_PLACE.test(each) && !request.includes(each.trim()))
}

/** A value as JSON, so that it can't look like another line of the question. */
const written = (value: unknown): string =>
  Array.isArray(value) && value.length > 0
    ? value.map(each => JSON.stringify(each)).join(', ')
    : (JSON.stringify(value) ?? 'null')

function shortened(value: unknown): string {
  const text = typeof value === 'string' ? value : written(value)
  if (text.length <= LONGEST_SHOWN) return written(value)
  const first = firstPart(text, LONGEST_SHOWN)
  const more = (text.length - first.length).toLocaleString('en')
  const addresses = addressesBehind(first, text)
  const shown = typeof value === 'string' ? written(first) : first
  return `${shown}… and ${more} more characters${addresses && `, with ${addresses}`}`
}

/**
 * A line without signs that could move a part of it elsewhere: many blanks, and signs that change the direction of the
 * text.
 */
const plain = (line: string): string =>
  line
    .replace(/[\u2028-\u202e\u2066-\u2069]/g, sign => `\\u${sign.charCodeAt(0).toString(16)}`)
    .replace(/\s+/g, ' ')
