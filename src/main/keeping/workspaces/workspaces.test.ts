import '../../frame/storage/testing.ts'
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { app } from 'electron'
import { beforeEach, expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import {
  DEFAULT_ROOT,
  openDatabase,
  POINTER_FILE,
  REGISTRY_FILE,
  setAppPref,
} from '../../frame/storage/index.ts'
import { getActiveTaskInfo, isTaskActive } from '../../screens/screenTasks/index.ts'
import {
  ensureCurrentRegistered,
  loadRegistry,
  registerWorkspace,
  registerWorkspaceHandlers,
  registerWorkspaceRegistryHandlers,
} from './index.ts'

vi.mock('../../screens/screenTasks/index.ts', () => ({ isTaskActive: vi.fn(), getActiveTaskInfo: vi.fn() }))

registerWorkspaceRegistryHandlers()
registerWorkspaceHandlers()

const inHome = (path: string) => join(homedir(), path)
const write = (path: string, content = '') => {
  mkdirSync(dirname(inHome(path)), { recursive: true })
  writeFileSync(inHome(path), content)
}

beforeEach(() => {
  for (const name of readdirSync(homedir())) {
    if (name !== 'DuvevOV') rmSync(inHome(name), { recursive: true })
  }
})

/** A workspace that was in use once. */
function settle(path: string) {
  write(`${path}/workspace/duvevov.db`)
  return registerWorkspace('Other', inHome(path))
}

test('the first start registers the workspace; a pointer to its inner folder is mended', () => {
  expect(ensureCurrentRegistered()).toMatchObject({ name: 'Default', root: DEFAULT_ROOT })
  expect(loadRegistry()).toMatchObject([{ last_opened_at: expect.any(String) }])

  write('acme/workspace/duvevov.db')
  writeFileSync(POINTER_FILE, `${inHome('acme/workspace')}\n`)
  expect(ensureCurrentRegistered()).toMatchObject({ name: 'acme', root: inHome('acme') })
  expect(readFileSync(POINTER_FILE, 'utf8')).toBe(inHome('acme'))
  expect(loadRegistry().map(({ name }) => name)).toEqual(['Default', 'acme'])
})

const known = { id: '1', name: 'Known', root: '/known' }

test.each([
  ['{"workspaces": [{"id": "1"', []],
  ['{}', []],
  [JSON.stringify({ workspaces: [null, 'x', known, { id: '2' }] }), [known]],
])('of a registry of %s, what can be read stays, and a copy of the rest', (content, entries) => {
  write('.duvevov-workspaces.json', content)
  expect(loadRegistry()).toEqual(entries)
  expect(readFileSync(REGISTRY_FILE, 'utf8')).toBe(content)

  ensureCurrentRegistered()
  expect(loadRegistry()).toHaveLength(entries.length + 1)
  const kept = readdirSync(homedir()).filter(name => name.includes('.unreadable-'))
  expect(kept.map(name => readFileSync(inHome(name), 'utf8'))).toEqual([content])
})

test('a new workspace has its folders and is known; its name is a plain one', async () => {
  mkdirSync(inHome('work/Acme'), { recursive: true })
  const created = await request('wsreg:create', inHome('work'), ' Acme ')
  expect(created).toMatchObject({ ok: true, entry: { name: 'Acme', root: inHome('work/Acme') } })
  expect(existsSync(inHome('work/Acme/memory/vault'))).toBe(true)

  const before = readdirSync(homedir(), { recursive: true })
  const separators = 'Workspace name must not contain path separators'
  for (const [parent, name, error] of [
    ['work', '', separators],
    ['work', '  ', separators],
    ['work', 'a/b', separators],
    ['work', '..\\b', separators],
    ['work', 'C:', separators],
    ['work', '.', expect.any(String)],
    ['work', '..', expect.any(String)],
    ['work', 'a\0b', expect.any(String)],
    ['none', 'b', `Parent directory does not exist: ${inHome('none')}`],
    ['work', 'Acme', `Directory already exists and is not empty: ${inHome('work/Acme')}`],
  ]) {
    expect(await request('wsreg:create', inHome(parent), name)).toEqual({ ok: false, error })
  }
  expect(readdirSync(homedir(), { recursive: true })).toEqual(before)
})

test.skipIf(process.platform === 'win32')(
  'one that can’t be made leaves nothing, and can be tried again',
  async () => {
    await expect(request('wsreg:create', '/proc', 'Acme')).rejects.toThrow()

    mkdirSync(inHome('work/Acme'), { recursive: true })
    mkdirSync(REGISTRY_FILE)
    await expect(request('wsreg:create', inHome('work'), 'Acme')).rejects.toThrow()
    expect(readdirSync(inHome('work/Acme'))).toEqual([])
    rmSync(REGISTRY_FILE, { recursive: true })
    expect(await request('wsreg:create', inHome('work'), 'Acme')).toMatchObject({ ok: true })
  },
)

test('only a workspace can be adopted, and it keeps the name that it has', async () => {
  write('old/workspace/duvevov.db')
  const adopted = await request('wsreg:adopt', inHome('old/workspace'))
  expect(adopted).toMatchObject({ ok: true, entry: { name: 'old', root: inHome('old') } })
  expect(await request('wsreg:adopt', inHome('old'), 'New')).toEqual(adopted)
  mkdirSync(inHome('photos'))
  expect(await request('wsreg:adopt', inHome('photos'))).toMatchObject({ ok: false })
})

test('destroying needs the exact name and takes the real files, and removing takes none', async () => {
  const { id, root } = settle('linked')
  const mismatch = await request('wsreg:destroyFiles', id, 'other')
  expect(mismatch).toEqual({
    ok: false,
    error: "Confirmation name mismatch — typed 'other', workspace is 'Other'",
  })
  expect(await request('wsreg:remove', id)).toEqual({ ok: true, filesLeftAt: root })
  expect(existsSync(join(root, 'workspace/duvevov.db'))).toBe(true)

  symlinkSync(root, inHome('link'))
  const link = registerWorkspace('Link', inHome('link'))
  expect(await request('wsreg:destroyFiles', link.id, 'Link')).toEqual({ ok: true, deletedRoot: link.root })
  expect(readdirSync(homedir()).filter(name => /link/.test(name))).toEqual([])
  expect(loadRegistry()).toEqual([])
})

test('one whose drive isn’t connected is not called destroyed, nor one with the user’s notes', async () => {
  const { id, root } = settle('stick')
  renameSync(root, inHome('away'))
  const away = { ok: false, error: expect.stringContaining('can’t be reached') }
  expect(await request('wsreg:destroyFiles', id, 'Other')).toEqual(away)
  mkdirSync(root)
  expect(await request('wsreg:destroyFiles', id, 'Other')).toEqual(away)
  expect(loadRegistry()).toHaveLength(1)
  rmSync(root, { recursive: true })
  renameSync(inHome('away'), root)

  write('stick/Notes/Today.md')
  setAppPref('vault_path', inHome('stick/Notes'))
  await expect(request('wsreg:destroyFiles', id, 'Other')).rejects.toThrow('notes vault lies in this folder')
  setAppPref('vault_path', '')
  expect(await request('wsreg:destroyFiles', id, 'Other')).toMatchObject({ ok: true })
})

test('none is made inside another, and one that lies there is not deleted with it', async () => {
  const outer = settle('outer')
  const around = `This is inside the workspace “Other” (${outer.root}). Choose a folder outside of it.`
  expect(await request('wsreg:create', outer.root, 'New')).toEqual({ ok: false, error: around })

  write('outer/inner/workspace/duvevov.db')
  const inner = registerWorkspace('Inner', inHome('outer/inner'))
  await expect(request('wsreg:destroyFiles', outer.id, 'Other')).rejects.toThrow(
    'The workspace “Inner” lies inside',
  )
  expect(existsSync(join(inner.root, 'workspace/duvevov.db'))).toBe(true)
  expect(await request('wsreg:destroyFiles', inner.id, 'Inner')).toMatchObject({ ok: true })
  expect(await request('wsreg:destroyFiles', outer.id, 'Other')).toMatchObject({ ok: true })
})

test('the program is not deleted with a workspace, and none begins or opens among its files', async () => {
  const { id, root } = settle('outer')
  mkdirSync(inHome('outer/program'))
  vi.spyOn(app, 'getAppPath').mockReturnValue(inHome('outer/program'))
  await expect(request('wsreg:destroyFiles', id, 'Other')).rejects.toThrow('program lies in')
  expect(existsSync(join(root, 'workspace/duvevov.db'))).toBe(true)
  const inProgram = { ok: false, error: expect.stringContaining('program') }
  expect(await request('wsreg:create', inHome('outer/program'), 'New')).toEqual(inProgram)
  expect(await request('wsreg:switch', id)).toEqual(inProgram)
  vi.restoreAllMocks()
})

test('the active workspace is never destroyed, by whatever path it is named', async () => {
  writeFileSync(POINTER_FILE, inHome('homes/Active'))
  settle('homes/Active')
  symlinkSync(inHome('homes/Active'), inHome('link'))
  const paths = ['homes/Active', 'homes', 'homes/Active/inner', 'link', 'DuvevOV']
  for (const path of paths) {
    const { id, name } = registerWorkspace('Other', inHome(path))
    expect(await request('wsreg:destroyFiles', id, name), path).toEqual({
      ok: false,
      error: 'Refusing to destroy the ACTIVE workspace — switch away first',
    })
  }
  expect(existsSync(inHome('homes/Active/workspace/duvevov.db'))).toBe(true)
  expect(existsSync(inHome('link'))).toBe(true)

  const active = loadRegistry().find(({ root }) => root === inHome('homes/Active'))
  expect(await request('wsreg:remove', active?.id ?? '')).toMatchObject({ ok: false })
})

test('a workspace is counted without being opened, and a damaged one is not called empty', async () => {
  const { id, root } = settle('full')
  write('full/workspace/artifacts/report.md')
  const database = openDatabase(join(root, 'workspace/duvevov.db'))
  database.exec(
    'PRAGMA journal_mode = WAL; CREATE TABLE agents (id TEXT); INSERT INTO agents VALUES (1), (2)',
  )
  database.close()
  const nothing = { agents: 0, conversations: 0, messages: 0, curricula: 0, installedSkills: 0 }
  expect(await request('wsreg:inventory', id)).toMatchObject({
    inventory: { dbExists: true, ...nothing, agents: 2, artifactFiles: 1 },
  })

  write('full/workspace/duvevov.db', 'no database at all '.repeat(100))
  await expect(request('wsreg:inventory', id)).rejects.toThrow('can’t read the database')
  rmSync(inHome('full'), { recursive: true })
  expect(await request('wsreg:inventory', id)).toMatchObject({
    inventory: { dbExists: false, ...nothing, artifactFiles: 0 },
  })
  expect(await request('wsreg:inventory', '../full')).toBeNull()
})

test('a switch that is refused changes nothing', async () => {
  const { id } = settle('next')
  const before = readFileSync(REGISTRY_FILE, 'utf8')
  const task = { taskId: '12345678-90', goal: 'Sort the mail', targetApp: 'mail', isWaiting: false }
  vi.mocked(isTaskActive).mockReturnValueOnce(true)
  vi.mocked(getActiveTaskInfo).mockReturnValueOnce(task)
  expect(await request('wsreg:switch', id)).toEqual({
    ok: false,
    error:
      'A computer-use task is running (task 12345678: "Sort the mail" targeting mail). Stop it before switching workspaces.',
  })

  rmSync(inHome('next'), { recursive: true })
  const missing = { ok: false, error: `Workspace root missing on disk: ${inHome('next')}` }
  expect(await request('wsreg:switch', id)).toEqual(missing)
  expect(existsSync(POINTER_FILE)).toBe(false)
  expect(readFileSync(REGISTRY_FILE, 'utf8')).toBe(before)
})

test('a workspace that was deleted by half doesn’t open as an empty one', async () => {
  settle('half')
  writeFileSync(POINTER_FILE, inHome('half'))
  const { id } = ensureCurrentRegistered()
  rmSync(inHome('half/workspace/duvevov.db'))
  expect(await request('wsreg:switch', id)).toMatchObject({
    ok: false,
    error: expect.stringContaining('only some of them were deleted'),
  })
})

test('nothing outside the workspace is shown or read', async () => {
  write('notes.txt', 'private')
  symlinkSync(inHome('notes.txt'), join(DEFAULT_ROOT, 'workspace/logs/session-2026-01-01.log'))
  const inside = join(DEFAULT_ROOT, 'workspace/logs')
  for (const path of [
    inHome('notes.txt'),
    `${inside}/../../../notes.txt`,
    `${inside}/session-2026-01-01.log`,
  ]) {
    expect(await request('workspace:openInFinder', path)).toBe(false)
    await expect(request('workspace:readLog', path)).rejects.toThrow('Log file not found')
  }
})
