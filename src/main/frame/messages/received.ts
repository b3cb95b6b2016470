import { LONGEST } from '../../../contract/texts.ts'
import { ExplainedError, identifierInWords } from '../errors/index.ts'
import { shapes } from './shapes.generated.ts'

/**
 * The form that a value from a page must have. With `empty` it may also be null, and with `absent` undefined. Null
 * counts as undefined where it has no meaning of its own.
 */
export type Shape = { readonly absent?: true; readonly empty?: true } & (
  | { readonly type: 'text'; readonly longest: number }
  | { readonly type: 'number' | 'anything' }
  /** An object of a class of the language, such as a Map or bytes. */
  | { readonly type: 'instance'; readonly of: string }
  | { readonly type: 'oneOf'; readonly values: readonly unknown[] }
  | { readonly type: 'list'; readonly of: Shape }
  | { readonly type: 'record'; readonly record: string }
  | { readonly type: 'either'; readonly shapes: readonly Shape[] }
)

interface RecordShape {
  readonly fields: Readonly<Record<string, Shape>>
  /** The form of all other fields, for a record whose fields can have any names. */
  readonly others?: Shape
}

export interface Shapes {
  /** By channel: its parameters in their order. */
  readonly channels: Readonly<Record<string, RecordShape['fields']>>
  readonly records: Readonly<Record<string, RecordShape>>
}

const MOST_ENTRIES = 100_000
/** How many characters a number or a record counts for, when the size of a message is measured. */
const ROOM_OF_OTHERS = 20

/**
 * What a page has sent on a channel, without anything that the contract doesn't declare. Throws if a value isn't what
 * the contract says, so that no handler ever sees it.
 */
export function checkedArguments(channel: string, args: readonly unknown[]): unknown[] {
  const parameters = Object.entries(shapes.channels[channel] ?? {})
  return parameters.map(([name, shape], index) => read(args[index], shape, name))
}

function read(value: unknown, shape: Shape, name: string): unknown {
  if (value === null && shape.empty) return null
  if ((value ?? undefined) === undefined && shape.absent) return undefined
  switch (shape.type) {
    case 'text':
      if (typeof value !== 'string') throw refusal(name, 'a text')
      if (value.length > shape.longest) throw tooLong(name, value.length, shape.longest)
      return value
    case 'number':
      if (typeof value !== 'number' || Number.isNaN(value)) throw refusal(name, 'a number')
      return value
    case 'oneOf':
      if (!shape.values.includes(value)) throw refusal(name, `one of ${shape.values.join(', ')}`)
      return value
    case 'list':
      if (!Array.isArray(value) || value.length > MOST_ENTRIES) throw refusal(name, 'a list')
      return value.map(entry => read(entry, shape.of, name))
    case 'record':
      return readRecord(value, shapes.records[shape.record] as RecordShape, name)
    case 'either':
      return readEither(value, shape.shapes, name)
    case 'instance':
      if (Object.prototype.toString.call(value) !== `[object ${shape.of}]`)
        throw refusal(name, `a ${shape.of}`)
      measure(value, name)
      return value
    case 'anything':
      measure(value, name)
      return value
  }
}

function readRecord(value: unknown, { fields, others }: RecordShape, name: string): object {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) throw refusal(name, 'a record')
  const sent = value as Readonly<Record<string, unknown>>
  const kept = Object.entries(fields).map(
    ([field, shape]) => [field, read(sent[field], shape, field)] as const,
  )
  const more = others
    ? Object.entries(sent).flatMap(([field, each]) =>
        Object.hasOwn(fields, field) ? [] : [[field, read(each, others, field)] as const],
      )
    : []
  return Object.fromEntries([...kept, ...more].filter(([, each]) => each !== undefined))
}

function readEither(value: unknown, [first, ...others]: readonly Shape[], name: string): unknown {
  try {
    return read(value, first as Shape, name)
  } catch (refused) {
    for (const shape of others) {
      try {
        return read(value, shape, name)
      } catch {}
    }
    throw refused
  }
}

/** Limits the size of a value of any form. It ends even if the value contains itself. */
function measure(value: unknown, name: string): void {
  const waiting = [value]
  for (let room = LONGEST.LongText; waiting.length > 0; ) {
    const next = waiting.pop()
    room -= typeof next === 'string' ? next.length : ROOM_OF_OTHERS
    if (room < 0) throw new ExplainedError(`There is too much in the ${identifierInWords(name)}.`)
    if (typeof next !== 'object' || !next || ArrayBuffer.isView(next)) continue
    for (const each of next instanceof Map || next instanceof Set ? next : Object.values(next))
      waiting.push(each)
  }
}

const tooLong = (name: string, length: number, longest: number) =>
  new ExplainedError(
    `The ${identifierInWords(name)} is too long: it has ${length.toLocaleString('en')} characters, and ${longest.toLocaleString('en')} fit.`,
  )

const refusal = (name: string, wanted: string) =>
  new ExplainedError(`The ${identifierInWords(name)} must be ${wanted}.`)
