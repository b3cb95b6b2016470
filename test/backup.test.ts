import { existsSync, readFileSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'
import { expect } from 'vitest'
import { workOnFiles } from '../src/main/fileWork/index.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import type { AppWindow } from './window.ts'

const vendors = await startVendors()
const { addresses } = vendors
const story = storyWith(() => ({ addresses }))

/** An agent with a task that is done. */
const hire = ({ page }: AppWindow, name: string) =>
  page.evaluate(async agentName => {
    const { agents, ai, providers, tasks } = window.tavik
    const workspaceId = 'ws-default'
    const [known] = await providers.list()
    const ollama = {
      vendor: 'ollama',
      name: 'Ollama',
      type: 'local',
      defaultModel: '',
      enabled: true,
    } as const
    const { id: provider } = known ?? (await providers.add(ollama, ''))
    const { agent } = await agents.create({ workspaceId, name: agentName, icon: '', color: '#fff' })
    const task = await tasks.create({
      workspaceId,
      text: 'Write',
      agentId: agent.id,
      agentName,
      agentColor: '',
    })
    await ai.dispatch(task.id, agent.id, 'Write', provider, 'small')
    return { agent: agent.id, task: task.id }
  }, name)

const agentNames = ({ page }: AppWindow) =>
  page.evaluate(async () => {
    const agents = await window.tavik.agents.list('ws-default')
    return agents.filter(agent => agent.privilegedRoles.length === 0).map(agent => agent.name)
  })

/** What the user reads of a task's result. */
const result = ({ page }: AppWindow, task: string) =>
  page.evaluate(async id => {
    const path = (await window.tavik.tasks.get(id))?.artifactPath ?? ''
    return window.tavik.workspaceFs.readArtifact(path)
  }, task)

story('a workspace moves to another drive while its user works on, and back', async ({ home, start }) => {
  vendors.ollama.always('Dear Sir')
  const app = await start({ home, addresses })
  const main = await app.window()
  const first = await hire(main, 'Ana')
  const target = home.inside('drive/DuvevOV')
  const move = ({ page }: AppWindow, path: string) =>
    page.evaluate(newPath => window.tavik.workspaceFs.migrateExecute(newPath), path)
  expect(await move(main, target)).toMatchObject({
    ok: true,
    newPath: target,
    oldPath: home.inside('DuvevOV'),
  })
  const second = await hire(main, 'Otto')
  const refused = { ok: false, error: expect.stringContaining('Restart DuvevOV first') }
  expect(await move(main, home.inside('other'))).toEqual(refused)
  await main.page.evaluate(() => window.tavik.app.restart())
  await app.ended

  const moved = await start({ home, addresses })
  const there = await moved.window()
  expect(await agentNames(there)).toEqual(['Ana', 'Otto'])
  for (const { task } of [first, second]) expect(await result(there, task)).toContain('Dear Sir')
  const former = await there.page.evaluate(async () => {
    const { workspaceFs, workspaces } = window.tavik
    const path = (await workspaceFs.formerFolder()) ?? ''
    const outcomes = [await workspaceFs.migrateCleanup('/'), await workspaceFs.migrateCleanup(path)]
    return {
      path,
      outcomes,
      left: await workspaceFs.formerFolder(),
      known: (await workspaces.list()).workspaces,
    }
  })
  expect(former).toMatchObject({
    path: home.inside('DuvevOV'),
    outcomes: [{ ok: false }, { ok: true }],
    left: null,
    known: [{ root: target }],
  })
  expect(existsSync(home.inside('DuvevOV'))).toBe(false)
  expect(await move(there, home.inside('DuvevOV'))).toMatchObject({ ok: true })
  await moved.kill()

  const back = await (await start({ home, addresses })).window()
  expect(readFileSync(home.inside('.duvevov-workspace'), 'utf8')).toBe(home.inside('DuvevOV'))
  expect(await agentNames(back)).toEqual(['Ana', 'Otto'])
  expect(await result(back, second.task)).toContain('Dear Sir')
})

story(
  'a backup brings back what was deleted, and a safety backup has what came since',
  async ({ home, start }) => {
    vendors.ollama.always('Dear Sir')
    const app = await start({ home, addresses })
    const main = await app.window()
    const ana = await hire(main, 'Ana')
    const archive = home.inside('saved.zip')
    app.person.answer('dialog.showSaveDialog', { canceled: false, filePath: archive })
    expect(await main.page.evaluate(() => window.tavik.workspaceFs.backupStart())).toMatchObject({ ok: true })

    await main.page.evaluate(async ({ agent, task }) => {
      await window.tavik.agents.delete(agent)
      await window.tavik.tasks.softDelete(task)
      await window.tavik.tasks.permanentDeleteAllDeleted()
    }, ana)
    await hire(main, 'Otto')
    const restored = await main.page.evaluate(path => window.tavik.workspaceFs.restoreExecute(path), archive)
    await main.page.evaluate(() => window.tavik.app.restart())
    await app.ended

    const again = await (await start({ home, addresses })).window()
    expect(await agentNames(again)).toEqual(['Ana'])
    expect(await result(again, ana.task)).toContain('Dear Sir')

    const safety = { archive: restored.implicitBackupPath ?? '', folder: home.inside('safety'), fileCount: 1 }
    await workOnFiles('unpackBackup', safety)
    const database = new DatabaseSync(home.inside('safety/workspace/duvevov.db'))
    expect(database.prepare("SELECT name FROM agents WHERE name = 'Otto'").all()).toHaveLength(1)
    database.close()
  },
)
