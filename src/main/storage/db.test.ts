/*
 * Checks against real SQLite tables what the storage makes of values, failed transactions and
 * records. The tests share one `db`, so a table that one of them creates is still there for the
 * next.
 */
import './testing.ts'

import { expect, test } from 'vitest'
import { db, flag, json, nullableFlag, table, value } from './index.ts'
import type { SqlValue } from './sqlite.ts'

test.each<[SqlValue, { i: unknown; r: unknown; t: unknown }]>([
  [13, { i: 13, r: 13, t: '13' }],
  [-0.5, { i: -0.5, r: -0.5, t: '-0.5' }],
  [2 ** 60, { i: 2 ** 60, r: 2 ** 60, t: expect.any(String) }],
  [true, { i: 1, r: 1, t: '1' }],
  ['007', { i: 7, r: 7, t: '007' }],
  [null, { i: null, r: null, t: null }],
])('%j is kept as each kind of column holds it', (given, kept) => {
  db.exec('DROP TABLE IF EXISTS kinds; CREATE TABLE kinds (i INTEGER, r REAL, t TEXT)')
  // `?1` used three times counts as one placeholder, so a single value fills all columns. 2 ** 60
  // is no safe integer and is bound as a real, hence the open text form above.
  db.run('INSERT INTO kinds VALUES (?1, ?1, ?1)', [given])
  expect(db.get('SELECT * FROM kinds')).toEqual(kept)
})

test('a value that is missing or no value at all is refused, not stored as null', () => {
  const insert = 'INSERT INTO app_prefs (key, value) VALUES (?, ?)'
  // In turn: too few, the right number but one undefined, the right number but one an object, too
  // many.
  for (const values of [['a'], ['a', undefined], [{ key: 'a' }, 'b'], ['a', 'b', 'c']]) {
    expect(() => db.run(insert, values as SqlValue[])).toThrow(TypeError)
  }
  expect(db.all("SELECT * FROM app_prefs WHERE key = 'a'")).toEqual([])
})

test('a failed transaction leaves nothing, a failed part of one only takes its own back', () => {
  db.exec('CREATE TABLE steps (name TEXT)')
  const add = (name: string) => db.run('INSERT INTO steps VALUES (?)', [name])
  // Writes before it throws, so that there is something to take back.
  const fail = (name: string) => () => {
    add(name)
    throw new Error(name)
  }
  expect(() => db.transaction(fail('alone'))).toThrow('alone')
  db.transaction(() => {
    add('before')
    // The error is caught within the outer work, which therefore goes on and commits.
    expect(() => db.transaction(fail('inside'))).toThrow('inside')
    db.transaction(() => add('after'))
  })
  // @ts-expect-error: nothing may be awaited in a transaction
  expect(() => db.transaction(async () => add('async'))).toThrow(TypeError)
  // The row "async" was written too, before the returned promise was refused, and went with the
  // rollback.
  expect(db.all('SELECT name FROM steps')).toEqual([{ name: 'before' }, { name: 'after' }])
})

interface Note {
  readonly id: string
  readonly pinned: boolean
  readonly read: boolean | null
  readonly tags: readonly string[] | null
  readonly order: number
  readonly createdAt: string
}

test('a table turns records into rows and back, and a patch changes the allowed fields that it carries', () => {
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
  // `read` has no default and becomes null, while `createdAt` gets the column's "now".
  notes.insert({ id: 'a', pinned: true, tags: ['x'], order: 3 })
  expect(notes.get('WHERE id = ?', ['a'])).toEqual({
    id: 'a',
    pinned: true,
    read: null,
    tags: ['x'],
    order: 3,
    createdAt: 'now',
  })

  // The new id is ignored because it isn't listed; null clears the tags, but undefined leaves the
  // order at 3.
  notes.update('a', { id: 'b', pinned: false, read: true, tags: null, order: undefined }, [
    'pinned',
    'read',
    'tags',
    'order',
  ])
  // With nothing to change no statement is run: an UPDATE with an empty SET would be a syntax
  // error.
  notes.update('a', {}, ['pinned'])
  expect(notes.all()).toEqual([
    { id: 'a', pinned: false, read: true, tags: null, order: 3, createdAt: 'now' },
  ])
})
