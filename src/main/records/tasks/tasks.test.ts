import '../../frame/storage/testing.ts'

import fs, { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import type {
  NewTaskInput,
  Task,
  TaskMeta,
  TaskPatch,
  TaskPlace,
  TaskStatus,
} from '../../../contract/index.ts'
import { listEvents } from '../../frame/events/index.ts'
import { DB_PATH, db, runMigrations } from '../../frame/storage/index.ts'
import { ARTIFACTS_DIR, DELETED_ARTIFACTS_DIR, registerArtifactHandlers } from '../artifacts/index.ts'
import { createClient, createProject, setActiveContext, updateProject } from '../organisation/index.ts'
import {
  createTask,
  getTask,
  listTasks,
  NO_STUDY,
  recoverInterruptedTasks,
  registerTaskHandlers,
  updateTask,
} from './index.ts'
import { countTasks } from './store.ts'

registerTaskHandlers()
registerArtifactHandlers()

const WS = 'ws-default'
const INPUT: NewTaskInput = {
  workspaceId: WS,
  text: 'Write',
  agentId: 'a1',
  agentName: 'Ada',
  agentColor: '#fff',
}
const create = (more: Partial<NewTaskInput> = {}) => createTask({ ...INPUT, ...more })

beforeEach(() => {
  db.exec('DELETE FROM tasks; DELETE FROM app_events')
  setActiveContext(null)
})

test('a new task belongs to the active project unless it names one or none', () => {
  const active = createProject('Active', null).id
  const other = createProject('Other', null).id
  setActiveContext(active)
  expect(create().projectId).toBe(active)
  expect(create({ projectId: null }).projectId).toBeNull()
  expect(create({ projectId: other }).projectId).toBe(other)
})

test('a task is found by any of its words, in any alphabet, however old it is', async () => {
  const oldest = create({ text: 'Lampen für Händler', agentName: 'Мария' }).id
  const failed = create({ text: 'Lamps', status: 'error' }).id
  updateTask(failed, { error: 'The drive is full.' })
  const done = create({ text: 'Lamps', status: 'done' }).id
  updateTask(done, { result: `${'It goes on. '.repeat(100)}The end is red.` })
  for (let more = 0; more < 120; more++) create()
  const find = (query: string) => request('task:find', WS, query)
  expect(await find('handler LAMPEN')).toEqual([oldest])
  expect(await find('мария')).toEqual([oldest])
  expect(await find('drive')).toEqual([failed])
  expect(await find('lamps red')).toEqual([done])
  expect(await find('lamps blue')).toEqual([])

  // A task is also found by the names that its row shows.
  const client = createClient('Harbour & Co').id
  const project = createProject('Cinder', client).id
  const step = { id: 's', request: 'Write', workflowName: 'Invoices', projectId: project }
  const ofStep = create({ projectId: null, meta: { step } }).id
  const ofProject = create({ projectId: project }).id
  updateProject(project, { name: 'Cinder relaunch' })
  expect(await find('cinder relaunch')).toEqual([ofProject, ofStep])
  expect(await find('ada harbour')).toEqual([ofProject, ofStep])
  expect(await find('invoices')).toEqual([ofStep])
})

test('what the creator gives of a task is kept, the rest has its defaults', () => {
  const given = { meta: { retries: 2, outputType: 'Image' }, pipeline: [{ step: 1 }], workflowStepOrder: 0 }
  expect(getTask(create(given).id)).toMatchObject({
    ...given,
    meta: { webSearchUsed: false, streaming: false, retries: 2, tokensUsed: 0, outputType: 'Image' },
    status: 'pending',
    result: '',
    error: null,
    flagged: false,
    workflowRunId: null,
  })
})

test.each<[TaskPatch, Partial<Task>]>([
  [{}, {}],
  [
    { error: null, artifactPath: null },
    { error: null, artifactPath: null },
  ],
  [{ flagged: false }, { flagged: false }],
  [
    { status: 'running', result: '' },
    { status: 'running', result: '' },
  ],
])('the patch %j changes no more than it may', (patch, changed) => {
  const { id } = create()
  const before = updateTask(id, {
    status: 'done',
    result: 'Text',
    error: 'Late',
    artifactPath: '/a.md',
    flagged: true,
  })
  expect(updateTask(id, patch)).toEqual({ ...before, ...changed })
  expect(updateTask('unknown', patch)).toBeNull()
})

test('a list is newest first and restricted by what the filter names', () => {
  const [first, second, third] = [create(), create({ status: 'done' }), create({ agentId: 'a2' })].map(
    t => t.id,
  )
  const ids = (filter?: Parameters<typeof listTasks>[1]) => listTasks(WS, filter).map(task => task.id)
  expect(ids()).toEqual([third, second, first])
  expect(ids({ limit: 2 })).toEqual([third, second])
  expect(ids({ agentId: 'a1' })).toEqual([second, first])
  expect(ids({ agentId: 'a1', status: 'pending' })).toEqual([first])
})

test('a list in pieces has each task once, the last to have ended first, whatever ends or goes meanwhile', () => {
  db.exec('DELETE FROM tasks')
  const made = Array.from({ length: 7 }, () => create().id)
  db.run("UPDATE tasks SET created_at = '2026-01-01'")
  updateTask(made[2] ?? '', { status: 'done', completedAt: '2026-01-02' })
  const read: string[] = []
  let past: TaskPlace | null = null
  for (let piece = 0; piece < 4; piece++) {
    const tasks: Task[] = listTasks(WS, { past, limit: 2 })
    read.push(...tasks.map(({ id }) => id))
    const last = tasks.at(-1)
    if (last) past = { id: last.id, at: last.completedAt ?? last.createdAt }
    if (piece === 0) updateTask(made[6] ?? '', { status: 'done', completedAt: '2026-01-03' })
  }
  expect(read).toEqual([2, 6, 5, 4, 3, 1, 0].map(n => made[n]))
  expect(countTasks(WS)).toEqual({ pending: 5, done: 2 })
})

test('work that the last run left unfinished, or had not begun, ends; what waits is left alone', () => {
  const unfinished = (['running', 'pending'] as const).map(status => create({ status }).id)
  const waiting = create({ status: 'paused_approval' }).id
  recoverInterruptedTasks()
  for (const id of unfinished) {
    expect(getTask(id)).toMatchObject({
      status: 'error',
      error: 'Task interrupted — app was closed during execution.',
      completedAt: expect.any(String),
    })
  }
  expect(getTask(waiting)?.status).toBe('paused_approval')
})

test('a task that a page creates is announced; one that fails leaves nothing', async () => {
  const task = await request('task:create', INPUT)
  await expect(request('task:create', { ...INPUT, projectId: 'missing' })).rejects.toThrow()
  expect(listTasks(WS)).toEqual([task])
  expect(listEvents(WS)).toMatchObject([
    { type: 'TaskQueued', payload: { taskId: task.id, agentName: 'Ada' } },
  ])
})

test.each<[before: TaskStatus, meanwhile: TaskPatch, back: TaskStatus]>([
  ['error', {}, 'error'],
  ['pending', {}, 'pending'],
  ['running', {}, 'cancelled'],
  ['running', { result: 'Half of' }, 'cancelled'],
  ['running', { status: 'error', error: 'No answer', meta: { retries: 1 } as TaskMeta }, 'error'],
  ['paused_approval', { result: 'Text' }, 'done'],
])('a task deleted as %s that gets %j comes back as %s', async (status, meanwhile, back) => {
  const { id } = create({ status })
  await request('tasks:softDelete', id)
  expect(updateTask(id, meanwhile)?.status).toBe('deleted')
  await request('tasks:softDelete', id)
  await request('tasks:restore', { taskId: id, originalStatus: 'running' })
  expect(getTask(id)?.status).toBe(back)
  expect(getTask(id)?.meta).not.toHaveProperty('formerStatus')
  expect(db.get('SELECT deleted_at FROM tasks')).toEqual({ deleted_at: null })
})

test('a task with a damaged record keeps neither the start nor others from going on, and can be deleted', async () => {
  const path = join(ARTIFACTS_DIR, 'step.md')
  mkdirSync(ARTIFACTS_DIR, { recursive: true })
  writeFileSync(path, 'Done')
  const { id } = create({ status: 'paused_approval', workflowRunId: 'run' })
  updateTask(id, { artifactPath: path })
  const damage = () => db.run("UPDATE tasks SET meta = 'no JSON'")
  damage()
  runMigrations()
  expect(await request('workspace:listAllArtifacts')).toMatchObject([{ filePath: path, taskText: 'Write' }])
  expect(db.all(`SELECT id FROM tasks WHERE ${NO_STUDY}`)).toEqual([{ id }])
  await request('tasks:softDelete', id)
  expect(getTask(id)?.status).toBe('deleted')
  damage()
  await request('tasks:restore', { taskId: id, originalStatus: 'done' })
  expect(getTask(id)?.status).toBe('done')
})

test('emptying the bin takes the tasks of all projects, of one, or of none', async () => {
  const project = createProject('Project', null).id
  const left = async (...which: [] | [string | null]) => {
    db.exec('DELETE FROM tasks')
    create({ text: 'live' })
    create({ text: 'own', projectId: project, status: 'deleted' })
    create({ text: 'free', status: 'deleted' })
    expect(await request('tasks:permanentDeleteAllDeleted', ...which)).toEqual({ ok: true })
    return listTasks(WS).map(task => task.text)
  }
  expect(await left()).toEqual(['live'])
  expect(await left(null)).toEqual(['own', 'live'])
  expect(await left(project)).toEqual(['free', 'live'])
})

test('a task takes its artifact with it, and never another file that a page has named', async () => {
  mkdirSync(ARTIFACTS_DIR, { recursive: true })
  const own = join(ARTIFACTS_DIR, 'own.md')
  const binned = join(ARTIFACTS_DIR, 'binned.md')
  for (const path of [own, binned]) writeFileSync(path, '')

  for (const path of [own, DB_PATH]) {
    const { id } = create()
    await request('task:update', id, { artifactPath: path })
    expect(await request('tasks:permanentDelete', id)).toEqual({ ok: true })
  }
  for (const path of [DB_PATH, binned]) updateTask(create({ status: 'deleted' }).id, { artifactPath: path })
  expect(await request('tasks:permanentDeleteAllDeleted')).toEqual({ ok: true })

  expect(listTasks(WS)).toEqual([])
  expect([own, binned, DB_PATH].map(existsSync)).toEqual([false, false, true])
  expect(existsSync(join(DELETED_ARTIFACTS_DIR, 'own.md'))).toBe(true)
})

test('what another program holds open stays in the bin with its task, and goes with the next try', async () => {
  const results = ['held', 'free', 'far'].map(name => join(ARTIFACTS_DIR, `${name}.md`))
  const [held = '', , far = ''] = results
  for (const path of results) {
    writeFileSync(path, '')
    updateTask(create({ text: path, status: 'deleted' }).id, { artifactPath: path })
  }
  const { renameSync } = fs
  const refuse = vi.spyOn(fs, 'renameSync').mockImplementation((from, to) => {
    const code = from === held ? 'EBUSY' : 'EXDEV'
    if (from === held || from === far) throw Object.assign(new Error(code), { code })
    return renameSync(from, to)
  })
  syncBuiltinESMExports()
  const empty = () => request('tasks:permanentDeleteAllDeleted')
  const left = () => [listTasks(WS).map(({ text }) => text), results.filter(existsSync)]
  expect(await empty()).toMatchObject({ ok: false, error: expect.stringContaining('has this file open') })
  // One that can never be moved keeps nobody's request in the bin.
  expect(left()).toEqual([[held], [held, far]])
  refuse.mockRestore()
  syncBuiltinESMExports()
  expect(await empty()).toEqual({ ok: true })
  expect(left()).toEqual([[], [far]])
})
