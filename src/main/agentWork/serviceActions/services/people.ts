/** In which fields services have the address and the name of somebody. */
const [ADDRESSES, NAMES] = [
  ['email', 'emailAddress', 'address'],
  ['displayName', 'name'],
]

interface Somebody {
  readonly person: string
  /** What else the record says. */
  readonly others: object
}

/**
 * Somebody whom a service has a record of. The address comes first, since anybody can take any name. A record with two
 * addresses isn't one, or the second would be hidden.
 */
export function personIn(record: object): Somebody | undefined {
  const fields = new Map<string, unknown>(Object.entries(record))
  const [address = '', ...more] = ADDRESSES.filter(name => fields.has(name))
  const [name = ''] = NAMES.filter(each => fields.has(each))
  const [found, called] = [fields.get(address), fields.get(name)]
  fields.delete(address)
  if (more.length > 0) return undefined
  if (typeof found === 'object' && found) {
    const inner = personIn(found)
    return inner && { ...inner, others: { ...inner.others, ...Object.fromEntries(fields) } }
  }
  if (typeof found !== 'string' || !found.includes('@')) return undefined
  fields.delete(name)
  const isNamed = typeof called === 'string' && called && called !== found
  return { person: isNamed ? `${found} (${called})` : found, others: Object.fromEntries(fields) }
}
