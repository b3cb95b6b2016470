import { flattenFields } from '../parameters.ts'

/** As far as it matters here how a service describes a value. */
export interface Shape {
  readonly type?: string
  readonly properties?: Readonly<Record<string, Shape>>
  readonly items?: Shape
  readonly required?: readonly string[]
}

/** Whether a value says nothing, such as the empty form of a record. A “false” among blank texts says nothing either. */
export function isBlank(given: unknown): boolean {
  const values = flattenFields(given).flatMap(({ value }) => value)
  const said = values.filter(each => each !== '' && typeof each !== 'object')
  return said.length === 0 || (said.length < values.length && said.every(each => each === false))
}

/** The field of a record that says it all. Google doesn't tell which ones are required. */
const mainOf = ({ properties = {}, required = [] }: Shape): string | undefined =>
  required[0] ?? ('email' in properties ? 'email' : undefined)

/**
 * A value as its service wants it. Small models give one guest in place of a list, an address or a text in place of the
 * record that has it, and an empty text for what they leave out. Of a record with a main field, that can be all that is wanted.
 */
export function fitToShape(value: unknown, shape: Shape = {}): unknown {
  const { type, properties = {}, items, required = [] } = shape
  if (type === 'array' && value !== null) return [value].flat().map(entry => fitToShape(entry, items))
  if (type !== 'object' || value === null) return value
  if (typeof value === 'object') {
    // Microsoft refuses a mail with a blank recipient, or with none at all in place of a list.
    const isIdle = (name: string, inner: unknown) =>
      name in properties && required.length > 0 && !required.includes(name) && isBlank(inner)
    const isLeftOut = (name: string, inner: unknown) =>
      isIdle(name, inner) ||
      (inner === '' &&
        ['array', 'object'].includes(properties[name]?.type ?? '') &&
        !properties[name]?.required?.length)
    return Object.fromEntries(
      Object.entries(value).flatMap(([name, inner]) =>
        isLeftOut(name, inner) ? [] : [[name, fitToShape(inner, properties[name])]],
      ),
    )
  }
  const main = mainOf(shape)
  return main ? { [main]: fitToShape(value, properties[main]) } : value
}
