import { db } from './db.ts'
import type { SqlValue } from './sqlite.ts'

/** How one field of a record is kept. */
export interface Column<Value> {
  /** Only where it isn't the field's name in snake case. */
  readonly column?: string
  /** A field that reads as undefined is left out of the record. */
  readonly read: (stored: SqlValue) => Value
  readonly write: (value: Value) => SqlValue
}

export interface Table<Row> {
  /** The first record, for instance of `WHERE id = ?`. */
  get(rest: string, values?: readonly SqlValue[]): Row | null
  all(rest?: string, values?: readonly SqlValue[]): Row[]
  /** Fields that are left out take the column's default. */
  insert(record: Partial<Row>): void
  /** Writes those of the listed fields that the patch carries, null included; undefined keeps. */
  update(key: string, patch: Partial<Row>, fields: readonly (keyof Row)[]): void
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
export function json<Value>(column?: string): Column<Value> {
  return {
    column,
    read: stored => (stored === null ? null : JSON.parse(String(stored))),
    write: given => (given === null ? null : JSON.stringify(given)),
  }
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
  const select = `SELECT ${fields.map(columnOf).join(', ')} FROM ${name}`

  function toRecord(row: Record<string, SqlValue>): Row {
    const record: Partial<Row> = {}
    Object.values(row).forEach((stored, index) => {
      const field = fields[index] as Field
      const read = columns[field].read(stored)
      if (read !== undefined) record[field] = read
    })
    return record as Row
  }

  function carried(record: Partial<Row>, among: readonly Field[]) {
    const present = among.filter(field => record[field] !== undefined)
    return { present, values: present.map(field => columns[field].write(record[field] as Row[Field])) }
  }

  return {
    get(rest, values) {
      const row = db.get<Record<string, SqlValue>>(`${select} ${rest}`, values)
      return row && toRecord(row)
    },
    all: (rest = '', values) => db.all<Record<string, SqlValue>>(`${select} ${rest}`, values).map(toRecord),
    insert(record) {
      const { present, values } = carried(record, fields)
      const places = present.map(() => '?').join(', ')
      db.run(`INSERT INTO ${name} (${present.map(columnOf).join(', ')}) VALUES (${places})`, values)
    },
    update(id, patch, allowed) {
      const { present, values } = carried(patch, allowed as readonly Field[])
      if (present.length === 0) return
      const changes = present.map(field => `${columnOf(field)} = ?`).join(', ')
      db.run(`UPDATE ${name} SET ${changes} WHERE ${key} = ?`, [...values, id])
    },
  }
}

function snakeCase(field: string): string {
  return field.replace(/[A-Z]/g, letter => `_${letter.toLowerCase()}`)
}
