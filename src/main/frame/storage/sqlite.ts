import { closeSync, fsyncSync, openSync, renameSync, rmSync } from 'node:fs'
import { DatabaseSync, type StatementSync } from 'node:sqlite'
import { DatabaseFailure, databaseError } from './databaseFailure.ts'
import { patiently } from './patiently.ts'

export type SqlValue = string | number | boolean | null | Uint8Array

/** Statements take their values for `?` (or `?1`, to use one twice) as a list. */
export interface Database {
  /** The number of rows written. */
  run(sql: string, values?: readonly SqlValue[]): number
  get<Row>(sql: string, values?: readonly SqlValue[]): Row | null
  all<Row>(sql: string, values?: readonly SqlValue[]): Row[]
  /** Several statements at once, without values. */
  exec(sql: string): void
  /** Fails if a statement doesn't fit the tables; doesn't run it. */
  check(sql: string): void
  /** All of the work or nothing; inside another transaction a part of it. The work can't wait for anything. */
  transaction<T>(work: () => T extends PromiseLike<unknown> ? never : T): T
  close(): void
}

/** How long a statement waits for another program that holds the database. The whole application waits with it. */
const PATIENCE_MS = 1000
const KEPT_STATEMENTS = 300
/** No window answers while a statement runs. From this long on, the user notices that. */
const SLOW_MS = 40

interface Prepared {
  readonly statement: StatementSync
  readonly placeholders: number
  readonly isWriting: boolean
}

interface Opening {
  readonly readOnly?: boolean
  readonly onDamage?: () => void
}

export function openDatabase(path: string, { readOnly = false, onDamage }: Opening = {}): Database {
  const prepared = new Map<string, Prepared>()
  let hasWaited = false
  let lost: Error | undefined
  const connection = connect(path, readOnly)

  /**
   * Runs a statement, and explains why it has failed. If another program holds the database for too long, later
   * statements don't wait for it any more until one has written again.
   */
  function explained<T>(work: () => T, isWriting = false): T {
    try {
      const result = work()
      if (hasWaited && isWriting) wait(PATIENCE_MS)
      return result
    } catch (error) {
      const failure = databaseError(error as Error, path)
      if (!(failure instanceof DatabaseFailure)) throw failure
      if (failure.fault === 'held') wait(0)
      if (failure.fault === 'lost') lost = failure
      // After its drive is gone, what can still be read of a database looks damaged.
      if (failure.fault !== 'damaged') throw failure
      if (lost) throw lost
      onDamage?.()
      throw failure
    }
  }

  function wait(ms: number): void {
    hasWaited = ms === 0
    connection.exec(`PRAGMA busy_timeout = ${ms}`)
  }

  const exec = (sql: string) => explained(() => timed(sql, () => connection.exec(sql)), true)

  function prepare(sql: string): Prepared {
    const known = prepared.get(sql)
    if (known) return known
    const fresh = {
      statement: explained(() => connection.prepare(sql)),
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
      return Number(explained(() => timed(sql, () => statement.run(...bound)), true).changes)
    },
    get<Row>(sql: string, values: readonly SqlValue[] = []) {
      const { statement, isWriting, bound } = bind(sql, values)
      // The driver's `get` stops after the first row, and so would miss it if the write fails after that.
      const row = explained(
        () => timed(sql, () => (isWriting ? statement.all(...bound)[0] : statement.get(...bound))),
        isWriting,
      )
      return row ? (withNumbers(row) as Row) : null
    },
    all<Row>(sql: string, values: readonly SqlValue[] = []) {
      const { statement, isWriting, bound } = bind(sql, values)
      return explained(() => timed(sql, () => statement.all(...bound)), isWriting).map(withNumbers) as Row[]
    },
    exec,
    check: sql => void explained(() => connection.prepare(sql)),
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
        // Some failures, such as a full disk, have already ended the transaction.
        if (connection.isTransaction) exec(rollback)
        throw error
      }
    },
    close: () => connection.close(),
  }
}

/** Writes a copy as the database is at one moment, whoever works in it. What was deleted isn't in it. */
export function copyDatabase(path: string, copy: string): void {
  const source = connect(path, true)
  // An earlier copy stays until this one is whole.
  const draft = `${copy}.new`
  try {
    // The statement writes only to a file that doesn't exist yet, and doesn't wait until it is on the disk.
    patiently(() => rmSync(draft, { force: true }))
    source.prepare('VACUUM INTO ?').run(draft)
    const file = openSync(draft, 'r+')
    try {
      fsyncSync(file)
    } finally {
      closeSync(file)
    }
    patiently(() => renameSync(draft, copy))
  } catch (error) {
    throw databaseError(error as Error, path)
  } finally {
    source.close()
    patiently(() => rmSync(draft, { force: true }))
  }
}

/** A slow statement names itself in the log. */
function timed<T>(sql: string, work: () => T): T {
  const begun = performance.now()
  const result = work()
  const took = performance.now() - begun
  if (took > SLOW_MS) console.warn(`[Storage] ${Math.round(took)} ms for: ${sql.slice(0, 300)}`)
  return result
}

function connect(path: string, readOnly: boolean): DatabaseSync {
  try {
    return new DatabaseSync(path, { readOnly, timeout: PATIENCE_MS })
  } catch (error) {
    throw databaseError(error as Error, path)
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
