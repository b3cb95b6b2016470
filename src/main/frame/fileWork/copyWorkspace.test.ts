/*
 * Copies a small workspace twice, with changes in between and the second copy interrupted, and
 * checks that a last undisturbed run makes the copy match. The notes cover a file that is deleted,
 * one that is kept, one that is edited and one that is added. The database stays open throughout,
 * as in a running application.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import { killEverywhere } from '../../../../test/killed.ts'
import { copyWorkspace } from './copyWorkspace.ts'

const report = () => {}

test('a copy is brought up to date with the workspace that is in use, wherever that is killed', () =>
  killEverywhere(async (home, untilKilled) => {
    const order = { from: home.inside('old'), to: home.inside('new') }
    const write = (name: string, content: string) => writeFileSync(join(order.from, 'memory', name), content)
    for (const folder of ['memory', 'workspace']) mkdirSync(join(order.from, folder), { recursive: true })
    write('gone.md', '')
    write('kept.md', 'kept')
    write('changed.md', 'one')
    const database = new DatabaseSync(join(order.from, 'workspace/duvevov.db'))
    // In WAL mode a new row goes into a separate log first. With this connection still open, a
    // plain copy of the main file could miss it.
    database.exec('PRAGMA journal_mode = WAL; CREATE TABLE t (x)')
    await copyWorkspace(order, report)

    database.exec('INSERT INTO t VALUES (1)')
    rmSync(join(order.from, 'memory/gone.md'))
    write('changed.md', 'two')
    write('added.md', 'added')
    await untilKilled(() => copyWorkspace(order, report))
    // This copy is all that is left if the old drive goes now.
    expect(readFileSync(join(order.to, 'memory/changed.md'), 'utf8')).toMatch(/^(one|two)$/)
    // The list of copied states is written last. A run killed before that leaves the older list,
    // so this one copies `changed.md` and `added.md` again.
    await copyWorkspace(order, report)
    database.close()

    const notes = readdirSync(join(order.to, 'memory'))
    const read = (name: string) => [name, readFileSync(join(order.to, 'memory', name), 'utf8')]
    expect(Object.fromEntries(notes.map(read))).toEqual({
      'added.md': 'added',
      'changed.md': 'two',
      'kept.md': 'kept',
    })
    const copy = new DatabaseSync(join(order.to, 'workspace/duvevov.db'))
    expect(copy.prepare('SELECT x FROM t').all()).toEqual([{ x: 1 }])
    copy.close()
  }))
