/*
 * Checks how results are written to disk, listed, read and moved aside, through the exported
 * functions and through requests to the handlers registered at the top. Before each test the
 * artifact folders and the tables of tasks and events are emptied, while projects and clients
 * stay. A start is imitated by noting the newest task first and tidying afterwards. Writing
 * remembers a path for as long as the process runs, so a test that needs a result of an earlier
 * run gives the file another name.
 */
import '../../frame/storage/testing.ts'

import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { load } from 'js-yaml'
import { beforeEach, expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import { listEvents } from '../../frame/events/index.ts'
import { workOnFiles } from '../../frame/fileWork/index.ts'
import { DB_PATH, DEFAULT_WS_ID, db, followWorkspace, WORKSPACE_DIR } from '../../frame/storage/index.ts'
import { createClient, createProject } from '../organisation/index.ts'
import { createTask, getTask, updateTask } from '../tasks/index.ts'
import {
  ARTIFACTS_DIR,
  DELETED_ARTIFACTS_DIR,
  listArtifactsScoped,
  noteNewestTask,
  registerArtifactHandlers,
  tidyArtifacts,
  writeArtifact,
  writeBinaryArtifact,
} from './index.ts'

registerArtifactHandlers()

/**
 * The values make the steps between input and listing visible: the accent and the space become
 * hyphens in the file's name, just eight characters of the task's id go into it, and a text's
 * listing keeps the first line of the task.
 */
const META = {
  taskId: '3f2a9c1e-0000',
  agentName: 'Ana Sofía',
  agentId: 'a',
  taskText: 'First line\nsecond line',
  provider: 'openai',
  model: 'm',
  createdAt: '2026-03-05T14:07:09.123Z',
}
const PICTURE = { ...META, extension: 'png' }
const TASK = { workspaceId: DEFAULT_WS_ID, text: '', agentId: '', agentName: '', agentColor: '' }

const list = () => request('workspace:listArtifacts')

/** Makes a result one that an earlier run of the application has written. */
function fromBefore(path: string): string {
  // Under the new name the path isn't among those remembered as written in this process, so
  // tidying may move it. The replacement has eight characters as well, which keeps the shape of
  // the name.
  const name = path.replace('3f2a9c1e', 'earlier0')
  // Media have a sidecar that must keep the name of its file, a text has none.
  for (const end of ['', '.json']) if (existsSync(path + end)) renameSync(path + end, name + end)
  return name
}

/** What a start does; `meanwhile` happens before it has come to the results. */
async function start(meanwhile = () => {}): Promise<void> {
  // This has to come before `meanwhile`, so that a task made there isn't taken for the newest one
  // that the start has found.
  noteNewestTask()
  meanwhile()
  await tidyArtifacts()
}

beforeEach(() => {
  db.exec('DELETE FROM tasks; DELETE FROM app_events')
  for (const folder of [ARTIFACTS_DIR, DELETED_ARTIFACTS_DIR])
    rmSync(folder, { recursive: true, force: true })
})

test('a result is stored under a name that tells when, who and what for, and listed so', async () => {
  // The result has a "## Task" heading of its own. The listing below must still take the task's
  // text from what the store wrote, and show "First line".
  const path = writeArtifact(META, 'Done.\n\n## Task\n\nnot this')
  expect(basename(path)).toBe('2026-03-05T14-07-09_ana-sof-a_3f2a9c1e.md')
  expect(await list()).toEqual([
    {
      filename: basename(path),
      filePath: path,
      agentName: 'Ana Sofía',
      agentId: META.agentId,
      taskText: 'First line',
      createdAt: META.createdAt,
      sizeBytes: readFileSync(path).length,
      taskId: META.taskId,
    },
  ])
})

// Bare in YAML, these would be a mapping, a name with a comment, a list entry and, for older
// readers, a boolean. The last one has both kinds of quotes to escape.
test.each(['Ops: Invoices', 'Ada #1', '- Bo', 'yes', 'O’Neill\'s "best"'])(
  'other programs read the head of what %s has written',
  async agentName => {
    const path = writeArtifact({ ...META, agentName }, 'Done.')
    const [, head = ''] = readFileSync(path, 'utf8').split('---\n')
    expect(load(head)).toMatchObject({ agent: agentName, taskId: META.taskId })
    expect(await list()).toMatchObject([{ agentName }])
    // Earlier versions wrote it like this.
    writeFileSync(path, `---\nagent: ${agentName}\n---\n`)
    expect(await list()).toMatchObject([{ agentName }])
  },
)

test('lists hold the newest first, and files that people have written or damaged too', async () => {
  writeArtifact(META, 'x'.repeat(1_000_000))
  const byHand = join(ARTIFACTS_DIR, 'by hand.md')
  // With these line ends the head isn't taken for one: the list is expected to say "Unknown", not
  // "Ana".
  writeFileSync(byHand, '---\r\nagent: Ana\r\n---\r\nText')
  // Without a date in the head the file's modification time becomes `createdAt`.
  utimesSync(byHand, new Date('2026-01-01'), new Date('2026-01-01'))
  // A picture whose sidecar can't be parsed stays in the list, with its file name in place of the
  // task's text.
  writeFileSync(`${writeBinaryArtifact(PICTURE, new Uint8Array(3))}.json`, '{ damaged')
  // A folder may end in .md too. It must not be listed, so the scoped list has three entries: two
  // texts and the picture.
  mkdirSync(join(ARTIFACTS_DIR, 'folder.md'), { recursive: true })

  expect(await list()).toMatchObject([
    { agentName: 'Ana Sofía' },
    { agentName: 'Unknown', taskText: '(no task text)', createdAt: '2026-01-01T00:00:00.000Z' },
  ])
  const scoped = await request('workspace:listArtifactsScoped', null)
  expect(scoped).toHaveLength(3)
  expect(scoped[0]).toMatchObject({ isImage: true, agentName: 'Unknown', taskText: scoped[0]?.filename })
  writeArtifact({ ...META, createdAt: '2026-04-01T00:00:00.000Z' }, '')
  // The number limits the list, and the newest result is what remains.
  expect(await request('workspace:listArtifacts', 1)).toMatchObject([
    { createdAt: '2026-04-01T00:00:00.000Z' },
  ])
})

test('media belong to their project', async () => {
  // The test compares differences, so it doesn't matter what the counts were before.
  const before = await request('workspace:getStats')
  const client = createClient('Client').id
  const [free, billed] = [createProject('Free', null).id, createProject('Billed', client).id]
  // A project without a client lies under "personal", one with a client under that client's
  // folder.
  for (const [project, folder] of [
    [free, `personal/${free}`],
    [billed, `clients/${client}/${billed}`],
  ] as const) {
    const path = writeBinaryArtifact(PICTURE, new Uint8Array([1, 2, 3]), project)
    expect(dirname(path)).toBe(join(ARTIFACTS_DIR, folder))
    // The sidecar holds the whole text of the task, both lines, and doesn't name the project: the
    // folder does that.
    expect(JSON.parse(readFileSync(`${path}.json`, 'utf8'))).toEqual(PICTURE)
    expect(listArtifactsScoped(project)).toMatchObject([
      { filePath: path, isImage: true, taskText: META.taskText, createdAt: META.createdAt, sizeBytes: 3 },
    ])
  }
  const now = await request('workspace:getStats')
  expect(now.artifactCount - before.artifactCount).toBe(2)
  // Two pictures of 3 bytes make 6. The sidecars add to the bytes, but not to the count of 2.
  expect(now.artifactBytes - before.artifactBytes).toBeGreaterThan(2 * 3)
})

test('the results of all projects stand in one list, also when their project is gone', async () => {
  const { id } = createProject('Short-lived', null)
  const picture = writeBinaryArtifact(PICTURE, new Uint8Array(3), id)
  // Only the row goes. The project's folder stays on disk with the picture in it.
  db.run('DELETE FROM projects WHERE id = ?', [id])
  const text = writeArtifact({ ...META, createdAt: '2026-03-06T00:00:00.000Z' }, 'Done.')
  const paths = async () => (await request('workspace:listAllArtifacts')).map(({ filePath }) => filePath)
  expect(await paths()).toEqual([text, picture])
  expect(await request('workspace:listAllArtifacts', 1)).toMatchObject([{ filePath: text }])
  // The file vanishes without the store being told, and the next list must do without it.
  rmSync(text)
  expect(await paths()).toEqual([picture])
})

test('the result of a step is listed by what started its run, and by its own request', async () => {
  const step = { id: 's', request: 'Sum it up', workflowName: 'Mails', subject: 'Lamps' }
  const { id } = createTask({ ...TASK, workflowRunId: 'r', meta: { step } })
  // The file carries the task id of META, not the id of this task, so `artifactPath` is what ties
  // the two together. The step's subject and request then replace the text that the file holds.
  updateTask(id, { artifactPath: writeArtifact({ ...META, taskText: 'New email received:' }, 'Done.') })
  expect(await request('workspace:listAllArtifacts')).toMatchObject([{ taskText: 'Lamps — Sum it up' }])
})

test('only an artifact can be read', async () => {
  const path = writeArtifact(META, 'Größe')
  expect(await request('workspace:readArtifact', path)).toMatch(/Größe$/)
  // Nothing, a folder, the database, a way out through "..", a file that doesn't exist, and a NUL
  // byte, for which Node's file functions throw an error of their own. The caller gets the same
  // message for each.
  for (const other of [
    '',
    ARTIFACTS_DIR,
    DB_PATH,
    `${ARTIFACTS_DIR}/../duvevov.db`,
    `${path}x`,
    `${path}\0`,
  ]) {
    await expect(request('workspace:readArtifact', other), other).rejects.toThrow('Artifact not found')
  }
})

test('after a start only what no task refers to is moved aside, wherever the workspace came from', async () => {
  const project = createProject('Project', null).id
  const own = writeArtifact({ ...META, taskId: 'own' }, '')
  const moved = writeArtifact({ ...META, taskId: 'moved' }, '')
  const restored = writeBinaryArtifact(PICTURE, new Uint8Array(1), project)
  const orphans = [writeArtifact(META, ''), writeBinaryArtifact(PICTURE, new Uint8Array(1))].map(fromBefore)
  // Each key is where the file lies now, each value what its task says: the same path, one from
  // another disk, one with Windows separators, and one whose file is nowhere.
  const places = {
    [own]: own,
    [moved]: `/Volumes/Old/workspace/artifacts/${basename(moved)}`,
    [restored]: `C:\\Users\\a\\DuvevOV\\workspace\\artifacts\\personal\\${project}\\${basename(restored)}`,
    lost: '/Volumes/Old/workspace/artifacts/lost.md',
  }
  const ids = Object.values(places).map(artifactPath => {
    const { id } = createTask({ ...TASK, status: 'deleted' })
    return updateTask(id, { artifactPath })?.id ?? ''
  })
  followWorkspace()
  await start()

  // The paths now point into this workspace, except the one without a file, which is left as it
  // was.
  expect(ids.map(id => getTask(id)?.artifactPath)).toEqual([own, moved, restored, places.lost])
  expect([own, moved, restored, `${restored}.json`, ...orphans].map(existsSync)).toEqual([
    ...[true, true, true, true],
    ...[false, false],
  ])
  expect(existsSync(join(DELETED_ARTIFACTS_DIR, `${basename(orphans[1] ?? '')}.json`))).toBe(true)
  // The picture's sidecar was moved as well, but it counts neither here nor on emptying: three
  // files moved are "2 files".
  expect(listEvents(DEFAULT_WS_ID)).toMatchObject([
    { type: 'ArtifactsMoved', payload: { files: '2 files', folder: DELETED_ARTIFACTS_DIR } },
  ])
  expect(await request('workspace:emptyDeletedArtifacts')).toEqual({ ok: true, count: 2 })
  expect(await request('workspace:emptyDeletedArtifacts')).toEqual({ ok: true, count: 0 })
})

test('results stay in the folders that the user has sorted them into, until their tasks are gone', async () => {
  const [client, project] = ['0e9e2f', '7c1d5a']
  const text = fromBefore(writeArtifact(META, ''))
  const picture = join(ARTIFACTS_DIR, 'clients', client, project, basename(text).replace('.md', '.png'))
  // Both tasks name the places from before the user sorted the files. Nothing was ever written at
  // the picture's old path.
  const tasks = [text, picture].map(artifactPath => updateTask(createTask(TASK).id, { artifactPath }))
  const sorted = join(ARTIFACTS_DIR, 'Offers for Anna', basename(text))
  const renamed = picture.replace(client, 'Anna')
  for (const path of [sorted, renamed]) mkdirSync(dirname(path), { recursive: true })
  renameSync(text, sorted)
  writeFileSync(renamed, '')
  // The second run starts from the paths that the first has corrected, and must leave them alone.
  for (let run = 0; run < 2; run++) await start()
  expect([sorted, renamed].map(existsSync)).toEqual([true, true])
  expect(tasks.map(task => getTask(task?.id ?? '')?.artifactPath)).toEqual([sorted, renamed])
  const { results } = await workOnFiles('diagnose', WORKSPACE_DIR)
  expect(results).toContainEqual({
    label: 'Artifact integrity',
    ok: true,
    detail: '2 artifact(s) — all referenced in DB.',
    severity: 'ok',
  })

  db.run('DELETE FROM tasks WHERE id = ?', [tasks[0]?.id ?? ''])
  await start()
  // Without its task the text is moved aside even from the user's own folder, while the picture's
  // task still holds on to the other file.
  expect([sorted, renamed].map(existsSync)).toEqual([false, true])
})

test('what users save beside results stays, and so do results that an older copy of the database doesn’t know', async () => {
  const { id } = createTask(TASK)
  // This time lies between the two results, 13:00 and 14:07. No task names either: the one older
  // than the newest task is an orphan, the later one may belong to a task that this database
  // lacks.
  db.run('UPDATE tasks SET created_at = ? WHERE id = ?', ['2026-03-05T14:00:00.000Z', id])
  const older = fromBefore(writeArtifact({ ...META, createdAt: '2026-03-05T13:00:00.000Z' }, ''))
  const newer = fromBefore(writeArtifact(META, ''))
  // The last name is that of a result but for its extension, as when a user saves a converted copy
  // beside it.
  const saved = ['Offer to Ann.docx', 'by hand.md', basename(older).replace('.md', '.docx')].map(name =>
    join(ARTIFACTS_DIR, name),
  )
  for (const path of saved) writeFileSync(path, '')
  // The first run ends before it comes to the results, and has made a task by then.
  noteNewestTask()
  createTask(TASK)
  // Each start has a new task before it reaches the results. If that one became the measure,
  // `newer` would count as older than the newest task and be moved aside.
  for (let run = 0; run < 2; run++) await start(() => createTask(TASK))
  expect([older, newer, ...saved].map(existsSync)).toEqual([false, true, true, true, true])
})

test('a result that is written while the start goes on stays, though its task names it only later', async () => {
  createTask(TASK)
  let path = ''
  // No task names this path, and the file keeps the name it was written under. That it was written
  // in this run is what saves it.
  await start(() => {
    path = writeArtifact(META, '')
  })
  expect(existsSync(path)).toBe(true)
})

test('results come and go in the list also where a folder keeps its time, as on some USB sticks', async () => {
  const at = (minute: number) => writeArtifact({ ...META, createdAt: `2026-03-05T14:0${minute}:00.000Z` }, '')
  const count = async () => {
    // Setting the same time before each listing hides from the folder's modification time that
    // files have come or gone.
    utimesSync(ARTIFACTS_DIR, 1000, 1000)
    return (await request('workspace:listAllArtifacts')).length
  }
  const first = at(1)
  at(2)
  expect(await count()).toBe(2)
  rmSync(first)
  expect(await count()).toBe(1)
  at(3)
  at(4)
  // Without fake timers this changes only the date. Just over a minute later the two new files
  // must be found as well: one left, two added, three in all.
  vi.setSystemTime(Date.now() + 61_000)
  expect(await count()).toBe(3)
  vi.useRealTimers()
})
