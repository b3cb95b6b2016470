import { db } from './db.ts'
import type { SqlValue } from './sqlite.ts'

/** How one field of a record is kept. */
export interface Column<Value> {
  /** Only where it isn't the field's name in snake case. */
  readonly column?: string
  /** What a query reads in place of the column, such as a part of it. */
  readonly select?: string
  /** A field that reads as undefined is left out of the record. */
  readonly read: (stored: SqlValue) => Value
  readonly write: (value: Value) => SqlValue
  /** What a damaged one reads as. Without it, the whole row counts as damaged. */
  readonly otherwise?: Value
}

/** A field that the table doesn't keep is a mistake. */
type WithoutOthers<Given, Row> = { readonly [Field in Exclude<keyof Given, keyof Row>]: never }

export interface Table<Row> {
  get(key: string): Row | null
  /**
   * All records, or those that the rest of the statement leaves, such as `WHERE name = ? ORDER BY id`. A damaged row
   * is named in the log and left out: it mustn't hide the others.
   */
  all(rest?: string, values?: readonly SqlValue[]): Row[]
  first(rest: string, values?: readonly SqlValue[]): Row | null
  /** Those whose fields are the given ones, null included; undefined matches any. `rest` may order and limit them. */
  where(fields: Partial<Row>, rest?: string, values?: readonly SqlValue[]): Row[]
  /** Answers the record as stored: fields that are left out take the column's default. */
  insert<Given extends Partial<Row>>(record: Given & WithoutOthers<Given, Row>): Row
  /**
   * Writes what the patch carries, null included; undefined keeps. Answers the record as it is then, or null where
   * there is none.
   */
  update<Given extends Partial<Row>>(key: string, patch: Given & WithoutOthers<Given, Row>): Row | null
  /** Whether there was one. */
  remove(key: string): boolean
}

/** Text and numbers, as they are. */
export function value<Value extends SqlValue>(column?: string): Column<Value> {
  return { column, read: stored => stored as Value, write: given => given }
}

/** 0 or 1 in the table. */
export function flag(column?: string): Column<boolean> {
  return { column, read: Boolean, write: Boolean }
}

/** As `flag`, where null says that nobody knows yet. */
export function nullableFlag(column?: string): Column<boolean | null> {
  const known = (given: unknown) => (given === null ? null : Boolean(given))
  return { column, read: known, write: known }
}

/** JSON text in the table; null stays null. */
export function json<Value>(column?: string, otherwise?: NoInfer<Value>): Column<Value> {
  return {
    column,
    otherwise,
    read: stored => (stored === null ? null : parsed(String(stored))),
    write: given => (given === null ? null : JSON.stringify(given)),
  }
}

/** What a query reads such a column as. If one row is damaged, the statement would fail for all of them. */
export const soundJson = (column: string): string => `iif(json_valid(${column}), ${column}, '{}')`

/** Null has no text, so a text that says null is damaged like any other. */
function parsed(text: string) {
  const content = JSON.parse(text)
  if (content === null) throw new SyntaxError('A value is missing')
  return content
}

const named = new Set<string>()

/** Each damaged place is named once: lists are read again and again, and would fill the log. */
function nameDamaged(place: string, error: unknown): void {
  if (!named.has(place)) console.error(`[Storage] Damaged: ${place}:`, error)
  named.add(place)
}

/** Describes once how the records of a table are read and written. */
export function table<Row extends object>(
  name: string,
  columns: { readonly [Field in keyof Row]-?: Column<Row[Field]> },
  key = 'id',
): Table<Row> {
  type Field = keyof Row & string
  const fields = Object.keys(columns) as Field[]
  const columnOf = (field: Field) => `"${columns[field].column ?? snakeCase(field)}"`
  const everything = fields.map(field => columns[field].select ?? columnOf(field)).join(', ')
  const select = `SELECT ${everything} FROM ${name}`
  const isKey = `WHERE ${key} = ?`

  function readField<F extends Field>(field: F, stored: SqlValue, row: Record<string, SqlValue>): Row[F] {
    const { read, otherwise } = columns[field]
    try {
      return read(stored)
    } catch (error) {
      if (otherwise === undefined) throw error
      nameDamaged(`${field} of ${name} ${Object.values(row)[0]}`, error)
      return otherwise
    }
  }

  function toRecord(row: Record<string, SqlValue>): Row {
    const record: Partial<Row> = {}
    Object.values(row).forEach((stored, index) => {
      const field = fields[index] as Field
      const read = readField(field, stored, row)
      if (read !== undefined) record[field] = read
    })
    return record as Row
  }

  function carried(record: Partial<Row>) {
    const present = fields.filter(field => record[field] !== undefined)
    return { present, values: present.map(field => columns[field].write(record[field] as Row[Field])) }
  }

  function first(sql: string, values?: readonly SqlValue[]): Row | null {
    const row = db.get<Record<string, SqlValue>>(sql, values)
    return row && toRecord(row)
  }

  function readable(row: Record<string, SqlValue>): Row[] {
    try {
      return [toRecord(row)]
    } catch (error) {
      nameDamaged(`${name} ${Object.values(row)[0]}, left out`, error)
      return []
    }
  }

  const all = (rest = '', values?: readonly SqlValue[]) =>
    db.all<Record<string, SqlValue>>(`${select} ${rest}`, values).flatMap(readable)
  const get = (id: string) => first(`${select} ${isKey}`, [id])

  return {
    get,
    first: (rest, values) => first(`${select} ${rest}`, values),
    all,
    where(match, rest = '', more = []) {
      const { present, values } = carried(match)
      const conditions = present.map(field => `${columnOf(field)} IS ?`).join(' AND ') || 'TRUE'
      return all(`WHERE ${conditions} ${rest}`, [...values, ...more])
    },
    insert(record) {
      const { present, values } = carried(record)
      const places = present.map(() => '?').join(', ')
      const into = `${name} (${present.map(columnOf).join(', ')})`
      return first(`INSERT INTO ${into} VALUES (${places}) RETURNING ${everything}`, values) as Row
    },
    update(id, patch) {
      const { present, values } = carried(patch)
      if (present.length === 0) return get(id)
      const changes = present.map(field => `${columnOf(field)} = ?`).join(', ')
      return first(`UPDATE ${name} SET ${changes} ${isKey} RETURNING ${everything}`, [...values, id])
    },
    remove: id => db.run(`DELETE FROM ${name} ${isKey}`, [id]) > 0,
  }
}

function snakeCase(field: string): string {
  return field.replace(/[A-Z]/g, letter => `_${letter.toLowerCase()}`)
}
