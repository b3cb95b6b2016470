import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import { emptyHome, type Home } from '../../../test/home.ts'
import { workOnFiles } from '../fileWork/index.ts'
import {
  enterFolder,
  formerFolder,
  giveRestoredBack,
  movingCopy,
  placeMoved,
  placeRestored,
  planMove,
  planRestore,
  restoredFolder,
  tidyArrival,
} from './index.ts'

const write = (folder: string, files: Readonly<Record<string, string>>) => {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), content)
  }
}

/** What a workspace that starts now finds. */
const contents = (root: string) =>
  Object.fromEntries(
    readdirSync(root, { recursive: true, withFileTypes: true })
      .filter(entry => entry.isFile())
      .map(entry => join(entry.parentPath, entry.name))
      .filter(path => !path.includes('.arrival'))
      .map(path => [path.slice(root.length + 1), readFileSync(path, 'utf8')]),
  )

/** Ends the process before its change number `KILL_AT` of a file or folder. */
const KILL = `
  import fs from 'node:fs'
  import { syncBuiltinESMExports } from 'node:module'
  let changes = 0
  for (const name of ['copyFileSync', 'mkdirSync', 'renameSync', 'rmSync', 'writeFileSync']) {
    const change = fs[name]
    fs[name] = (...args) => {
      if (++changes === Number(process.env.KILL_AT)) process.kill(process.pid, 'SIGKILL')
      return change(...args)
    }
  }
  syncBuiltinESMExports()`

/** Calls a function of a module in a process of its own. Answers whether it was killed before its end. */
async function isKilled(killAt: number, module: string, name: string, ...args: unknown[]): Promise<boolean> {
  const call = `import { ${name} } from ${JSON.stringify(join(import.meta.dirname, module))}
    await ${name}(${args.map(arg => JSON.stringify(arg)).join()}, () => {})`
  const preload = `data:text/javascript,${encodeURIComponent(KILL)}`
  const options = ['--import', preload, '--input-type=module', '--eval', call]
  const child = spawn(process.execPath, options, { env: { ...process.env, KILL_AT: `${killAt}` } })
  const [status, signal] = await once(child, 'exit')
  if (!signal) expect(status).toBe(0)
  return signal === 'SIGKILL'
}

/** More than any of it makes. */
const MOST_CHANGES = 16

/** Kills something before each of its changes, the last time after them. */
async function killEverywhere(check: (home: Home, killAt: number) => Promise<boolean>): Promise<void> {
  const kills = await Promise.all(
    Array.from({ length: MOST_CHANGES }, async (_, index) => {
      const home = emptyHome()
      const killed = await check(home, index + 1)
      home.remove()
      return killed
    }),
  )
  expect([kills[0], kills.at(-1)]).toEqual([true, false])
}

const OLD = {
  'workspace/duvevov.db': 'old',
  'workspace/logs/app.log': 'log',
  'config/keys/a.key': 'a',
  own: '',
}
const NEW = { 'workspace/duvevov.db': 'new', 'memory/vault/b.md': 'b' }
const RESTORED = { ...NEW, 'workspace/logs/app.log': 'log' }

/** A workspace with a backup that waits for the next start. */
function prepareRestore(home: Home): string {
  const root = home.inside('DuvevOV')
  write(root, OLD)
  write(restoredFolder(root, 'restore-1'), NEW)
  planRestore(root, 'restore-1')
  return root
}

test.each([
  { what: 'restored workspace takes its place', isFailing: false, expected: RESTORED },
  { what: 'former workspace comes back when the restored one fails', isFailing: true, expected: OLD },
])('a $what, wherever it is killed', ({ isFailing, expected }) =>
  killEverywhere(async (home, killAt) => {
    const root = prepareRestore(home)
    if (isFailing) {
      placeRestored(root)
      giveRestoredBack(root, 'It is damaged.')
    }
    const killed = await isKilled(killAt, 'restored.ts', 'placeRestored', root)
    placeRestored(root)
    expect(contents(root), `killed at ${killAt}`).toEqual(expected)
    return killed
  }),
)

test('a backup that can’t take its place leaves the workspace as it was, and says why', async () => {
  const home = emptyHome()
  const root = prepareRestore(home)
  rmSync(restoredFolder(root, 'restore-1'), { recursive: true })
  expect(placeRestored(root)).toMatch(/restore-1/)
  expect(contents(root)).toEqual(OLD)
  tidyArrival(root)
  await expect.poll(() => readdirSync(join(root, '.arrival'))).toEqual([])
  home.remove()
})

test('a moved workspace arrives with what was done since it was copied, wherever that is killed', () =>
  killEverywhere(async (home, killAt) => {
    const [from, root] = [home.inside('old'), home.inside('new')]
    write(from, { 'memory/gone.md': '', 'memory/kept.md': 'kept', 'memory/changed.md': 'one' })
    mkdirSync(join(from, 'workspace'))
    const database = new DatabaseSync(join(from, 'workspace/duvevov.db'))
    database.exec('PRAGMA journal_mode = WAL; CREATE TABLE t (x)')
    const copy = { from, to: `${root}.part` }
    await workOnFiles('copyWorkspace', copy)
    planMove(copy.to, from)

    database.exec('INSERT INTO t VALUES (1)')
    rmSync(join(from, 'memory/gone.md'))
    write(from, { 'memory/changed.md': 'two', 'memory/added.md': 'added' })
    const killed = await isKilled(killAt, '../fileWork/copyWorkspace.ts', 'copyWorkspace', copy)
    const moving = movingCopy(root)
    if (moving) await placeMoved(root, moving)
    database.close()

    const { 'workspace/duvevov.db': _database, ...files } = contents(root)
    expect(files).toEqual({
      'memory/kept.md': 'kept',
      'memory/changed.md': 'two',
      'memory/added.md': 'added',
    })
    const arrived = new DatabaseSync(join(root, 'workspace/duvevov.db'))
    expect(arrived.prepare('SELECT x FROM t').all()).toEqual([{ x: 1 }])
    arrived.close()
    expect(formerFolder(root)).toBe(from)
    enterFolder(from)
    expect(formerFolder(root)).toBeNull()
    return killed
  }))
