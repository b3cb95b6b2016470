import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join, sep } from 'node:path'
import { expect, test } from 'vitest'
import { emptyHome, type Home } from '../../../../test/home.ts'
import { killEverywhere } from '../../../../test/killed.ts'
import { workOnFiles } from '../../frame/fileWork/index.ts'
import {
  abandonMove,
  abandonRestore,
  enterFolder,
  formerFolder,
  formerRoot,
  giveRestoredBack,
  isNewlyRestored,
  type MovingCopy,
  movingCopy,
  placeMoved,
  placeRestored,
  planDatabase,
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

/** The files that a workspace finds when it starts, with their texts. */
const contents = (root: string) =>
  Object.fromEntries(
    readdirSync(root, { recursive: true, withFileTypes: true })
      .filter(entry => entry.isFile())
      .map(entry => join(entry.parentPath, entry.name))
      .filter(path => !path.includes('.arrival'))
      .map(path => [path.slice(root.length + 1).replaceAll(sep, '/'), readFileSync(path, 'utf8')]),
  )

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
  killEverywhere(async (home, untilKilled) => {
    const root = prepareRestore(home)
    if (isFailing) {
      placeRestored(root)
      giveRestoredBack(root, 'It is damaged.')
    }
    await untilKilled(() => placeRestored(root))
    placeRestored(root)
    expect(contents(root)).toEqual(expected)
  }),
)

test('a user who gives a restore up has the former workspace, wherever that was killed', () =>
  killEverywhere(async (home, untilKilled) => {
    const root = prepareRestore(home)
    await untilKilled(() => placeRestored(root))
    abandonRestore(root)
    expect(placeRestored(root)).toBeUndefined()
    expect(contents(root)).toEqual(OLD)
  }))

test('only the database comes from a backup where it is damaged, wherever that is killed', () =>
  killEverywhere(async (home, untilKilled) => {
    const root = home.inside('DuvevOV')
    write(root, { ...OLD, 'workspace/duvevov.db-wal': 'changes' })
    write(restoredFolder(root, 'damaged-1'), { 'workspace/duvevov.db': 'new' })
    planDatabase(root, 'damaged-1')
    await untilKilled(() => placeRestored(root))
    expect(placeRestored(root)).toBeUndefined()
    expect(isNewlyRestored(root)).toBe(true)
    expect(contents(root)).toMatchObject({ ...OLD, 'workspace/duvevov.db': 'new' })
    const kept = Object.entries(contents(root)).filter(([path]) => path.includes('.damaged-'))
    expect(new Set(kept.map(([, content]) => content))).toEqual(new Set(['old', 'changes']))
  }))

test('the damaged database is kept though the disk has no room for a second one', () => {
  const home = emptyHome()
  const root = home.inside('DuvevOV')
  write(root, OLD)
  write(restoredFolder(root, 'damaged-1'), { 'workspace/duvevov.db': 'new' })
  planDatabase(root, 'damaged-1')
  const placeOnDisk = (name: string) => statSync(join(root, 'workspace', name)).ino
  const damaged = placeOnDisk('duvevov.db')
  placeRestored(root)
  expect(placeOnDisk('duvevov.db.damaged-1')).toBe(damaged)
  home.remove()
})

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
  killEverywhere(async (home, untilKilled) => {
    const [from, root] = prepareMove(home)
    await copyAnew(from, root)
    write(from, { 'memory/added.md': 'added' })

    await untilKilled(() => arrive(root))
    await arrive(root)
    expect(contents(root)).toMatchObject({ 'memory/kept.md': 'kept', 'memory/added.md': 'added' })
    expect(formerFolder(root)).toBe(from)
    enterFolder(from)
    expect(formerFolder(root)).toBeNull()
  }))

test('a moved workspace is whole though its old folder was emptied before it arrived', async () => {
  const home = emptyHome()
  const [from, root] = prepareMove(home)
  await copyAnew(from, root)
  rmSync(from, { recursive: true })
  write(from, { 'workspace/logs/session.log': 'Restarted' })
  await arrive(root)
  expect(contents(root)).toMatchObject({
    'memory/kept.md': 'kept',
    'workspace/duvevov.db': expect.any(String),
  })
  expect(formerRoot(root)).toBe(from)
  home.remove()
})

/** A workspace in use, and the folder to which it is to move. */
test('a folder whose latest changes weren’t copied doesn’t count as left, even if it seems empty meanwhile', async () => {
  const home = emptyHome()
  const [from, root] = prepareMove(home)
  await copyAnew(from, root)
  write(from, { 'memory/kept.md': 'corrected' })
  // Its drive goes, and leaves the folder in which it was.
  const database = join(from, 'workspace/duvevov.db')
  rmSync(`${root}.part/memory`, { recursive: true })
  writeFileSync(`${root}.part/memory`, '')
  await expect(arrive(root)).rejects.toThrow('memory/kept.md')
  rmSync(database)
  await expect(workOnFiles('copyWorkspace', { from, to: `${root}.part` })).rejects.toThrow('isn’t in')
  expect(() => abandonMove(root, movingCopy(root) as MovingCopy)).toThrow('its copy was kept')
  await arrive(root)
  expect(formerFolder(root)).toBeNull()
  home.remove()
})

function prepareMove(home: Home): readonly [from: string, root: string] {
  const from = home.inside('old')
  write(from, { 'memory/kept.md': 'kept', 'workspace/duvevov.db': '' })
  return [from, home.inside('new')]
}

async function copyAnew(from: string, root: string): Promise<void> {
  const to = `${root}.part`
  await workOnFiles('copyWorkspace', { from, to })
  planMove(to, from)
}

async function arrive(root: string): Promise<void> {
  const moving = movingCopy(root)
  if (moving) await placeMoved(root, moving)
}
