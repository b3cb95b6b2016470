import './testing.ts'

import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { DB_PATH, db, flag, json, nullableFlag, openDatabase, table, value } from './index.ts'
import { copyDatabase, type SqlValue } from './sqlite.ts'

test.each<[SqlValue, { i: unknown; r: unknown; t: unknown }]>([
  [13, { i: 13, r: 13, t: '13' }],
  [-0.5, { i: -0.5, r: -0.5, t: '-0.5' }],
  [2 ** 60, { i: 2 ** 60, r: 2 ** 60, t: expect.any(String) }],
  [true, { i: 1, r: 1, t: '1' }],
  ['007', { i: 7, r: 7, t: '007' }],
  [null, { i: null, r: null, t: null }],
])('%j is kept as each kind of column holds it', (given, kept) => {
  db.exec('DROP TABLE IF EXISTS kinds; CREATE TABLE kinds (i INTEGER, r REAL, t TEXT)')
  db.run('INSERT INTO kinds VALUES (?1, ?1, ?1)', [given])
  expect(db.get('SELECT * FROM kinds')).toEqual(kept)
})

test('a value that is missing or no value at all is refused, not stored as null', () => {
  const insert = 'INSERT INTO app_prefs (key, value) VALUES (?, ?)'
  for (const values of [['a'], ['a', undefined], [{ key: 'a' }, 'b'], ['a', 'b', 'c']]) {
    expect(() => db.run(insert, values as SqlValue[])).toThrow(TypeError)
  }
  expect(db.all("SELECT * FROM app_prefs WHERE key = 'a'")).toEqual([])
})

test('a failed transaction leaves nothing, a failed part of one only takes its own back', () => {
  db.exec('CREATE TABLE steps (name TEXT)')
  const add = (name: string) => db.run('INSERT INTO steps VALUES (?)', [name])
  const fail = (name: string) => () => {
    add(name)
    throw new Error(name)
  }
  expect(() => db.transaction(fail('alone'))).toThrow('alone')
  db.transaction(() => {
    add('before')
    expect(() => db.transaction(fail('inside'))).toThrow('inside')
    db.transaction(() => add('after'))
  })
  // @ts-expect-error: nothing may be awaited in a transaction
  expect(() => db.transaction(async () => add('async'))).toThrow(TypeError)
  expect(db.all('SELECT name FROM steps')).toEqual([{ name: 'before' }, { name: 'after' }])
})

test('a write that fails in its last moment is no success, although it has a row to show', () => {
  db.exec('CREATE TABLE links (id TEXT, "to" TEXT REFERENCES workspaces (id) DEFERRABLE INITIALLY DEFERRED)')
  expect(() => db.get("INSERT INTO links VALUES ('a', 'missing') RETURNING id")).toThrow('FOREIGN KEY')
})

test('a program that holds the database is named, and the application waits for it only once', () => {
  const other = openDatabase(DB_PATH)
  const write = () => db.run("REPLACE INTO app_prefs VALUES ('held', 'no')")
  other.exec('BEGIN IMMEDIATE')
  const timeOf = (work: () => unknown) => {
    const start = performance.now()
    expect(work).toThrow('Another program holds')
    return performance.now() - start
  }
  const waited = timeOf(write)
  const later = Array.from({ length: 20 }, () => timeOf(() => db.transaction(write)))
  expect(later.reduce((sum, time) => sum + time)).toBeLessThan(10 * waited)
  other.exec('COMMIT')
  expect(write()).toBe(1)
  other.close()
})

test('what is wrong with a database is told with what helps', () => {
  const folder = mkdtempSync(join(tmpdir(), 'duvevov-'))
  const path = join(folder, 'some.db')
  const whole = openDatabase(path)
  whole.exec('CREATE TABLE texts (text TEXT)')
  whole.run('INSERT INTO texts VALUES (?)', ['x'.repeat(20_000)])
  whole.close()

  const readOnly = openDatabase(path, { readOnly: true })
  expect(() => readOnly.exec('DELETE FROM texts')).toThrow('may not write to its database')
  readOnly.close()

  writeFileSync(path, readFileSync(path).fill(7, 4096))
  const damaged = openDatabase(path)
  expect(() => damaged.all('SELECT * FROM texts')).toThrow(/is damaged.*backup/)
  damaged.close()
  expect(() => openDatabase(folder)).toThrow('can’t reach its database')
})

interface Note {
  readonly id: string
  readonly pinned: boolean
  readonly read: boolean | null
  readonly tags: readonly string[] | null
  readonly order: number
  readonly createdAt: string
}

test('a table turns records into rows and back, and a patch changes the fields that it carries', () => {
  db.exec(`CREATE TABLE notes
    (id TEXT PRIMARY KEY, pinned INTEGER, read INTEGER, tag_list TEXT, "order" INTEGER, created_at TEXT DEFAULT 'now')`)
  const notes = table<Note>('notes', {
    id: value(),
    pinned: flag(),
    read: nullableFlag(),
    tags: json('tag_list'),
    order: value(),
    createdAt: value(),
  })
  const inserted = notes.insert({ id: 'a', pinned: true, tags: ['x'], order: 3 })
  expect(notes.get('a')).toEqual(inserted)
  expect(inserted).toEqual({
    id: 'a',
    pinned: true,
    read: null,
    tags: ['x'],
    order: 3,
    createdAt: 'now',
  })

  const patch = { pinned: false, read: true, tags: null, order: undefined }
  const updated = notes.update('a', patch)
  expect(notes.update('a', {})).toEqual(updated)
  expect(notes.update('none', patch)).toBe(null)
  expect(notes.all()).toEqual([updated])
  expect(updated).toEqual({ id: 'a', pinned: false, read: true, tags: null, order: 3, createdAt: 'now' })

  expect([notes.remove('a'), notes.remove('a')]).toEqual([true, false])
})

test('records are found by their fields, where null is a value and undefined is none', () => {
  db.exec('CREATE TABLE parts (id TEXT PRIMARY KEY, whole TEXT, is_spare INTEGER)')
  const parts = table<{ id: string; whole: string | null; isSpare: boolean }>('parts', {
    id: value(),
    whole: value(),
    isSpare: flag(),
  })
  for (const [id, whole] of Object.entries({ a: 'x', b: null, c: 'x' })) {
    parts.insert({ id, whole, isSpare: id === 'c' })
  }
  const ids = (...asked: Parameters<typeof parts.where>) => parts.where(...asked).map(part => part.id)
  expect(ids({ whole: 'x' }, 'ORDER BY id DESC')).toEqual(['c', 'a'])
  expect(ids({ whole: 'x', isSpare: false })).toEqual(['a'])
  expect(ids({ whole: null })).toEqual(['b'])
  expect(ids({ whole: undefined }, 'ORDER BY id LIMIT ?', [2])).toEqual(['a', 'b'])
})

test('a damaged row hides no other: it is left out and named in the log, or has its defaults', () => {
  db.exec(`CREATE TABLE drafts (id TEXT PRIMARY KEY, tags TEXT, meta TEXT);
    INSERT INTO drafts VALUES ('a', '["x"]', '{}'), ('b', '["x', '{}'), ('c', 'null', '{}'), ('d', '[]', '{bad')`)
  const drafts = table<{ id: string; tags: string[]; meta: { retries?: number } }>('drafts', {
    id: value(),
    tags: json(),
    meta: json(undefined, { retries: 0 }),
  })
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  for (const _ of [1, 2]) {
    expect(drafts.where({}, 'ORDER BY id')).toEqual([
      { id: 'a', tags: ['x'], meta: {} },
      { id: 'd', tags: [], meta: { retries: 0 } },
    ])
  }
  const places = log.mock.calls.map(([line]) => /drafts (\w)/.exec(line)?.[1])
  expect(places).toEqual(['b', 'c', 'd'])
})

test('an earlier copy of a database stays if a new one can’t be finished', () => {
  const folder = mkdtempSync(join(tmpdir(), 'duvevov-'))
  const [path, copy] = [join(folder, 'notes.db'), join(folder, 'copy.db')]
  const database = openDatabase(path)
  database.exec('CREATE TABLE notes (text TEXT)')
  for (let count = 0; count < 200; count++) {
    database.run('INSERT INTO notes VALUES (?)', ['Buy milk. '.repeat(500)])
  }
  database.close()
  copyDatabase(path, copy)
  const before = readFileSync(copy)
  const whole = readFileSync(path)
  writeFileSync(path, whole.fill(255, whole.length / 2))
  expect(() => copyDatabase(path, copy)).toThrow()
  expect(readFileSync(copy).equals(before)).toBe(true)
  expect(readdirSync(folder).toSorted()).toEqual(['copy.db', 'notes.db'])
})

test('a statement that holds up the windows names itself in the log', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const sql =
    'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?) SELECT max(i) AS i FROM n'
  expect(db.get(sql, [3_000_000])).toEqual({ i: 3_000_000 })
  expect(warn).toHaveBeenCalledWith(expect.stringMatching(/^\[Storage\] \d+ ms for: WITH RECURSIVE n/))
})
