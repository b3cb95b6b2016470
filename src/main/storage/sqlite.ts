import { DatabaseSync, type StatementSync } from 'node:sqlite'

export type SqlValue = string | number | boolean | null | Uint8Array

/** Statements take their values for `?` (or `?1`, to use one twice) as a list. */
export interface Database {
  /** The number of rows written. */
  run(sql: string, values?: readonly SqlValue[]): number
  get<Row>(sql: string, values?: readonly SqlValue[]): Row | null
  all<Row>(sql: string, values?: readonly SqlValue[]): Row[]
  /** Several statements at once, without values. */
  exec(sql: string): void
  /** All of the work or nothing; inside another transaction a part of it. The work can't wait for anything. */
  transaction<T>(work: () => T extends PromiseLike<unknown> ? never : T): T
  close(): void
}

const BUSY_TIMEOUT_MS = 5000
const KEPT_STATEMENTS = 300

interface Prepared {
  readonly statement: StatementSync
  readonly placeholders: number
  readonly isWriting: boolean
}

export function openDatabase(path: string, { readOnly = false } = {}): Database {
  const connection = new DatabaseSync(path, { readOnly, timeout: BUSY_TIMEOUT_MS })
  const prepared = new Map<string, Prepared>()

  const exec = (sql: string) => explained(() => connection.exec(sql))

  function prepare(sql: string): Prepared {
    const known = prepared.get(sql)
    if (known) return known
    const fresh = {
      statement: connection.prepare(sql),
      placeholders: countPlaceholders(sql),
      isWriting: /\bRETURNING\b/i.test(sql),
    }
    fresh.statement.setReadBigInts(true)
    const [oldest] = prepared.keys()
    if (oldest !== undefined && prepared.size >= KEPT_STATEMENTS) prepared.delete(oldest)
    prepared.set(sql, fresh)
    return fresh
  }

  /** The driver would store null for a value that is left out. */
  function bind(sql: string, values: readonly SqlValue[]) {
    const { statement, placeholders, isWriting } = prepare(sql)
    if (values.length !== placeholders) {
      throw new TypeError(`${placeholders} values needed, ${values.length} given: ${sql}`)
    }
    return { statement, isWriting, bound: values.map((value, index) => toDriver(value, index, sql)) }
  }

  return {
    run(sql, values = []) {
      const { statement, bound } = bind(sql, values)
      return Number(explained(() => statement.run(...bound)).changes)
    },
    get<Row>(sql: string, values: readonly SqlValue[] = []) {
      const { statement, isWriting, bound } = bind(sql, values)
      // A write is complete after its last row only: the driver's `get` would hide that it failed in the end.
      const row = explained(() => (isWriting ? statement.all(...bound)[0] : statement.get(...bound)))
      return row ? (withNumbers(row) as Row) : null
    },
    all<Row>(sql: string, values: readonly SqlValue[] = []) {
      const { statement, bound } = bind(sql, values)
      return explained(() => statement.all(...bound)).map(withNumbers) as Row[]
    },
    exec,
    transaction<T>(work: () => T extends PromiseLike<unknown> ? never : T): T {
      const [begin, commit, rollback] = connection.isTransaction
        ? ['SAVEPOINT part', 'RELEASE part', 'ROLLBACK TO part; RELEASE part']
        : ['BEGIN IMMEDIATE', 'COMMIT', 'ROLLBACK']
      exec(begin)
      try {
        const result: unknown = work()
        if (result instanceof Promise) throw new TypeError('A transaction cannot wait for asynchronous work')
        exec(commit)
        return result as T
      } catch (error) {
        // A full disk, for one, has ended the transaction already.
        if (connection.isTransaction) exec(rollback)
        throw error
      }
    },
    close: () => connection.close(),
  }
}

/** No room in the database or its log (SQLITE_FULL), or for the file that goes with the log (SQLITE_IOERR_SHMSIZE). */
const FULL: readonly unknown[] = [13, 4874]

/** The driver gives all errors one code. That the disk is full is said as the system says it. */
function explained<T>(work: () => T): T {
  try {
    return work()
  } catch (error) {
    if (FULL.includes((error as { errcode?: number }).errcode))
      Object.assign(error as Error, { code: 'ENOSPC' })
    throw error
  }
}

/** The driver binds every number as a real: a whole one would read "13.0" in a text column. */
function toDriver(value: SqlValue, index: number, sql: string) {
  if (typeof value === 'boolean') return value ? 1n : 0n
  if (typeof value === 'number') return Number.isSafeInteger(value) ? BigInt(value) : value
  if (value === null || typeof value === 'string' || value instanceof Uint8Array) return value
  throw new TypeError(`Value ${index + 1} is ${typeof value}, which no column can hold: ${sql}`)
}

/** Left to itself, the driver fails on a whole number beyond 2^53, and one such row makes its table unreadable. */
function withNumbers(row: Record<string, unknown>) {
  for (const column in row) if (typeof row[column] === 'bigint') row[column] = Number(row[column])
  return row
}

function countPlaceholders(sql: string): number {
  const code = sql.replace(/'[^']*'|"[^"]*"|--.*/g, '')
  let count = 0
  for (const [, number] of code.matchAll(/\?(\d*)/g))
    count = number ? Math.max(count, Number(number)) : count + 1
  return count
}
