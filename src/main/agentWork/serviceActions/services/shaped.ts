/** As far as it matters here how a service describes a value. */
export interface Shape {
  readonly type?: string
  readonly properties?: Readonly<Record<string, Shape>>
  readonly items?: Shape
  readonly required?: readonly string[]
}

/** The field of a record that says it all. Google doesn't tell which ones are required. */
const mainOf = ({ properties = {}, required = [] }: Shape): string | undefined =>
  required[0] ?? ('email' in properties ? 'email' : undefined)

/**
 * A value as its service wants it. Small models give one guest in place of a list, and an address or a text in place of the
 * record that has it.
 */
export function shaped(value: unknown, shape: Shape = {}): unknown {
  const { type, properties = {}, items } = shape
  if (type === 'array' && value !== null) return [value].flat().map(entry => shaped(entry, items))
  if (type !== 'object' || value === null) return value
  if (typeof value === 'object') {
    return Object.fromEntries(
      Object.entries(value).map(([name, inner]) => [name, shaped(inner, properties[name])]),
    )
  }
  const main = mainOf(shape)
  return main ? { [main]: shaped(value, properties[main]) } : value
}
