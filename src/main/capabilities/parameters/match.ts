import { clip, fold } from '../../text/index.ts'

export type Resolution = { readonly id: string } | { readonly error: string }

/** From this length on, the beginning of an id comes before a name. */
const ID_LIKE = 6
const MOST_NAMED = 20

/** A value from outside, as a sentence repeats it. */
export const quoted = (value: string): string => clip(value, 200)

/** Finds the one record that the value names: by its id, by the beginning of that, or by its name in any case. */
export function matchByIdOrName<Row>(
  value: string,
  rows: readonly Row[],
  idOf: (row: Row) => string,
  nameOf: (row: Row) => string | null,
  kind: string,
): Resolution {
  const wanted = value.trim()
  const ids = idsFrom(wanted, rows.map(idOf))
  const [first] = ids
  if (ids.includes(wanted)) return { id: wanted }
  if (first !== undefined && ids.length === 1 && wanted.length >= ID_LIKE) return { id: first }
  const named = wanted && rowNamed(wanted, rows, nameOf)
  if (named) return { id: idOf(named) }
  if (first !== undefined && ids.length === 1) return { id: first }
  if (ids.length > 1) return { error: severalIds(value, ids, kind) }

  const names = rows.flatMap(row => nameOf(row) || []).slice(0, MOST_NAMED)
  const known = names.map(name => quoted(name)).join(', ') || '(none exist)'
  return { error: `No ${kind} named '${quoted(value)}' exists. Known ${kind}s: ${known}.` }
}

export const idsFrom = (beginning: string, ids: readonly string[]): readonly string[] =>
  beginning ? [...new Set(ids)].filter(id => id.startsWith(beginning)) : []

export const severalIds = (value: string, ids: readonly string[], kind: string): string =>
  `'${quoted(value)}' is the beginning of more than one ${kind} id: ${ids.slice(0, MOST_NAMED).join(', ')}. Give the whole id.`

/** A generated name that ends in "…" is hardly ever repeated to its last letter. */
const isCutBegun = (name: string, beginning: string) => name.endsWith('...') && name.startsWith(beginning)

/** Two records can have the very same name, and the first of them is as good as the other. */
function rowNamed<Row>(wanted: string, rows: readonly Row[], nameOf: (row: Row) => string | null) {
  const exact = rows.find(row => nameOf(row) === wanted)
  if (exact) return exact
  const plain = fold(wanted)
  const isMeant = (name: string) => name === plain || (plain.length >= ID_LIKE && isCutBegun(name, plain))
  const alike = rows.filter(row => isMeant(fold(nameOf(row) ?? '')))
  return new Set(alike.map(nameOf)).size === 1 ? alike[0] : undefined
}
