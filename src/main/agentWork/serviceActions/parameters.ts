import type { ProposalDetail } from '../../../contract/index.ts'
import { type Action, type Input, wordsInName } from './action.ts'
import { inputInUsersWords } from './readable.ts'

interface Field {
  /** The field's name, after those of the fields around it. */
  readonly path: string
  /** A single value, or a list of them. */
  readonly value: unknown
}

/** Fields that say whom something reaches, where it leads, or what it costs. They come first in a question. */
const WEIGHTY =
  /^(account|address|addresses|amount|assignee|attendee|bcc|bic|cc|channel|contact|cost|currency|email|fee|from|guest|iban|invitee|link|member|participant|payee|phone|price|recipient|sender|shared?|to|total|uri|url|user|webhook)s?$/
/**
 * An address with or without its beginning. Without it, it needs two points at least, or it could be the name of a
 * file.
 */
const IS_PLACE = /:\/\/|^\s*(?:[\w-]+\.)+[a-z]{2,}(?:[/?#]|:\d)|^\s*(?:[\w-]+\.){2,}[a-z]{2,}\s*$/i
const IS_ADDRESS = /^(?:[^\s@]+@[^\s@]+|https?:\/\/\S+)$/i

/** Fields that contain text. */
export const CONTENT =
  /(body|cells?|comment|content|data|description|html|markdown|message|notes?|rows?|summary|text|values?)s?$/i

/** A longer text isn't a name, an address or an amount, whatever its field is called. */
const LONGEST_WEIGHTY = 160

/** What else is known of a field's value. */
export type PartsOf = (field: Field) => readonly ProposalDetail[]

/** What an action is done with, as users are shown it. What an MCP server gets is shown as it is. */
export function parametersForUser(action: Action, partsOf?: PartsOf): ProposalDetail[] {
  const { input, present } = inputInUsersWords(action)
  return inputForUser(input, present, partsOf)
}

/** Each field for itself, and whole. Nobody may miss behind a long text who else gets it. */
export function inputForUser(
  input: Input,
  present: Input = {},
  partsOf: PartsOf = () => [],
): ProposalDetail[] {
  const before = new Map(flattenFields(present).map(({ path, value }) => [path, shown(value)]))
  return byWeight(input).map(field => {
    const value = shown(field.value)
    const old = before.get(field.path)
    const parts = partsOf(field)
    return {
      label: plain(field.path).replace(/\s+/g, ' '),
      value,
      ...(old !== undefined && old !== value && { present: old }),
      ...(isWeighty(field) && { isWeighty: true }),
      ...(parts.length > 0 && { parts }),
    }
  })
}

/** The field by which the user knows an action best, without the path to it. */
export function mostTellingField(action: Action): string {
  const [first] = byWeight(inputInUsersWords(action).input)
  return first ? `${first.path.replace(/^.*\./, '')}: ${written(first.value)}` : ''
}

function byWeight(input: Input): Field[] {
  const fields = flattenFields(input)
  return [...fields.filter(isWeighty), ...fields.filter(field => !isWeighty(field))]
}

export function flattenFields(value: unknown, path = ''): Field[] {
  if (Array.isArray(value) && value.some(isNested)) {
    return value.flatMap((each, index) => flattenFields(each, `${path}[${index + 1}]`))
  }
  if (!isNested(value) || Array.isArray(value)) return [{ path, value }]
  const inner = Object.entries(value)
  if (inner.length === 0 && path) return [{ path, value }]
  return inner.flatMap(([name, each]) => {
    const known = /^[\p{L}\p{M}\p{N}_$-]+( [\p{L}\p{M}\p{N}_$-]+)*$/u.test(name) ? name : JSON.stringify(name)
    return flattenFields(each, path ? `${path}.${known}` : known)
  })
}

/** To whom something goes, and which of several things it is, whatever it says. */
export const fieldsBesideContent = (input: Input): readonly Field[] =>
  flattenFields(input).filter(({ path }) => !isContentOrSubject(path))

export const isContentOrSubject = (path: string): boolean => CONTENT.test(path) || /subject$/i.test(path)

const isNested = (value: unknown): value is object => typeof value === 'object' && value !== null

function isWeighty({ path, value }: Field): boolean {
  const values = [value].flat()
  if (values.length > 0 && values.every(each => IS_ADDRESS.test(String(each)))) return true
  const isText = CONTENT.test(path) && written(value).length > LONGEST_WEIGHTY
  return !isText && wordsInName(path).some(word => WEIGHTY.test(word))
}

/**
 * Whether something is looked up at an address that the user hasn't named: it could carry away what was read. For a step,
 * what was handed to it may name the address as well, and its instruction stands for all that lies below an address in it.
 */
export function leadsToUnnamedAddress(
  { route, input, annotations }: Action,
  request: string,
  handedOver = '',
): boolean {
  if (route === 'rest' || annotations?.openWorldHint === false) return false
  const named = `${request}\n${handedOver}`
  const above = handedOver ? [...request.matchAll(ADDRESS)].map(([each]) => hrefOf(bare(each))) : []
  // With a blank or a line break in it, an address could go on with whatever stands behind it there.
  const isWritten = (place: string) =>
    !/\s/.test(place) && [named, named.toLowerCase()].some(text => text.includes(place))
  // Programs disagree about where a backslash leads, and some take several addresses at once.
  const isBelow = (place: string) =>
    !/[\s\\]|:\/\//.test(place) && above.some(each => hrefOf(place).startsWith(each))
  const isNamed = (place: string) => request.includes(place) || isWritten(place) || isBelow(place)
  return flattenFields(input)
    .flatMap(({ value }) => value)
    .some(each => typeof each === 'string' && IS_PLACE.test(each) && !placesIn(each).every(isNamed))
}

/** An address in a text, up to a gap such as “<number>”. In Japanese, the next word follows without a blank. */
const ADDRESS =
  /(?<![\p{L}\d@.:/-])(?:https?:\/\/[\p{sc=Latn}\d.-]+|(?:[\p{sc=Latn}\d-]+\.)+[a-z]{2,}(?![\w@-]))(?:[/?#:][\w./?#=&%+~:,;@!$*-]*)?/giu

const hrefOf = (place: string): string => URL.parse(`https://${place}`)?.href ?? place

/** An address without what models like to add. */
const bare = (place: string): string =>
  place.trim().replace(/^(?:https?:\/\/)?(?:www\.)?|[/.,;:!?)'\]}]+$/gi, '')

/** The addresses in a value, which can be a text or a filter. One that begins a value goes on to its end. */
function placesIn(value: string): string[] {
  const isText = /^\s*(?:[\p{L}\p{M}\p{N}]+\s|[{[])/u.test(value)
  const places = (isText && value.match(/[a-z][\w+.-]*:\/\/[^\s"]+/gi)) || [value]
  return places.map(bare)
}

const written = (value: unknown): string =>
  Array.isArray(value) && value.length > 0
    ? value.map(each => JSON.stringify(each)).join(', ')
    : (JSON.stringify(value) ?? 'null')

/** A value for people. A text stands there as it is, and those of a list in quotes, so that none looks like two. */
function shown(value: unknown): string {
  if (Array.isArray(value) && value.length > 0) {
    const isPlain = value.length === 1 || value.every(each => IS_ADDRESS.test(String(each)))
    return value.map(isPlain ? shown : quoted).join(', ')
  }
  const isEmpty = isNested(value) || value === '' || value === null || value === undefined
  return isEmpty ? '(empty)' : plain(String(value))
}

/** A text in quotes, with its line breaks. */
const quoted = (value: unknown): string =>
  plain(JSON.stringify(value)).replace(/\\(.)/g, (whole, sign) => (sign === 'n' ? '\n' : whole))

/** A text without signs that would turn the order of what is read, or break a line where nobody expects it. */
const plain = (text: string): string =>
  text
    .replace(/\r\n?/g, '\n')
    .replace(/[\u2028-\u202e\u2066-\u2069]/g, sign => `‹U+${sign.charCodeAt(0).toString(16).toUpperCase()}›`)
