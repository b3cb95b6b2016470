import type { ProposalDetail } from '../../../../contract/index.ts'
import { markedAsWorkOf } from '../../../../contract/workOf.ts'
import { clip, fold } from '../../../frame/text/index.ts'

export type Resolution = { readonly id: string } | Refusal

export interface Refusal {
  readonly error: string
  /** Words of others that tell the possible records apart. */
  readonly quoted?: string
}

/** From this length on, a value is first compared with the beginnings of ids, and then with names. */
export const ID_LIKE = 6
const MOST_NAMED = 20

const MOST_QUOTED = 200

/** A value from outside, shortened for a sentence. */
export const quotedValue = (value: string): string => clip(value, MOST_QUOTED)

/** A record as people and the model name it. */
export interface Named {
  readonly id: string
  readonly name: string | null
  /** Tells the record from others with the same name. */
  readonly about?: string
  /** What the record is about, in the words of others. Only the user reads these as they are. */
  readonly details?: readonly ProposalDetail[]
  /** The agent whose work is quoted in the name. */
  readonly workOf?: string
}

/**
 * Finds the one record that the value names: by its id, by the beginning of that, or by its name in any case. Where
 * several have the name, nobody but the user can know which is meant.
 */
export function matchByIdOrName(value: string, rows: readonly Named[], kind: string): Resolution {
  const wanted = value.trim()
  const ids = idsFrom(
    wanted,
    rows.map(({ id }) => id),
  )
  const [first] = ids
  if (ids.includes(wanted)) return { id: wanted }
  if (first !== undefined && ids.length === 1 && wanted.length >= ID_LIKE) return { id: first }
  const called = wanted ? rowsNamed(wanted, rows) : []
  if (called.length > 1) return { error: severalNames(value, called, kind) }
  if (called[0]) return { id: called[0].id }
  if (first !== undefined && ids.length === 1) return { id: first }
  if (ids.length > 1) return { error: severalIds(value, rows, kind) }

  const named = rows.filter(({ name }) => name)
  const others = named.length > MOST_NAMED ? ` and ${named.length - MOST_NAMED} more` : ''
  const known =
    named
      .slice(0, MOST_NAMED)
      // A model that may not read the name still has the id, and one that has counted reads the numbers.
      .map(row => (row.workOf || isCount(wanted) ? offeredNames([row]) : asNamed(row)))
      .join(', ') || '(none exist)'
  return { error: `No ${kind} named '${quotedValue(value)}' exists. Known ${kind}s: ${known}${others}.` }
}

/** “Step 2” is the second one, and not the one whose id happens to begin with 2. */
export const isCount = (value: string): boolean => /^\d{1,5}$/.test(value)

/** The ids that begin like this, or are it. */
export const idsFrom = (beginning: string, ids: readonly string[]): readonly string[] =>
  beginning
    ? [...new Set(ids)].filter(id => (isCount(beginning) ? id === beginning : id.startsWith(beginning)))
    : []

export function severalIds(value: string, rows: readonly Named[], kind: string): string {
  const ids = rows.filter(({ id }) => id.startsWith(value.trim())).map(idOf)
  return `'${quotedValue(value)}' is the beginning of more than one ${kind} id: ${ids.slice(0, MOST_NAMED).join(', ')}. Give the whole id.`
}

const MOST_OFFERED = 5

/** Without the second half, small models take the first that is offered. */
export const WHICH = 'Give the id of the one that the user means; if their words don’t tell, ask them.'

export function severalNames(value: string, rows: readonly Named[], kind: string): string {
  const others = rows.length > MOST_OFFERED ? ` and ${rows.length - MOST_OFFERED} more` : ''
  return `'${quotedValue(value)}' fits more than one ${kind}: ${offeredNames(rows)}${others}. ${WHICH}`
}

export const offeredNames = (rows: readonly Named[]): string =>
  rows
    .slice(0, MOST_OFFERED)
    .map(row => `${idOf(row)} “${asNamed(row, 80)}”${row.about ? ` (${row.about})` : ''}`)
    .join(', ')

const WORDLESS = /^[\da-f-]{36}$/

/** A record's id for the model. Some are made of the record's words. */
const idOf = ({ id, workOf }: Named): string =>
  workOf && !WORDLESS.test(id) ? markedAsWorkOf(workOf, id) : id

/**
 * A record's name for the model. It is marked if it quotes an agent's work, since the model's provider may not be
 * allowed to read that.
 */
function asNamed({ name, workOf }: Named, length = MOST_QUOTED): string {
  const short = clip(name ?? '', length)
  return workOf ? markedAsWorkOf(workOf, short) : short
}

/**
 * Whether a name was shortened and begins like this. Generated names can end in "…", and are hardly ever repeated
 * exactly.
 */
const isCutBegun = (name: string, beginning: string) => name.endsWith('...') && name.startsWith(beginning)

function rowsNamed(wanted: string, rows: readonly Named[]): readonly Named[] {
  const exact = rows.filter(({ name }) => name === wanted)
  if (exact.length > 0) return exact
  const plain = fold(wanted)
  const isMeant = (name: string) => name === plain || (plain.length >= ID_LIKE && isCutBegun(name, plain))
  return rows.filter(({ name }) => isMeant(fold(name ?? '')))
}
