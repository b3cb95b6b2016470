import { DatabaseSync } from 'node:sqlite'
import { expect } from 'vitest'
import type { AIPermissions, ProviderConfig } from '../src/contract/index.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import type { AppWindow } from './window.ts'

const vendors = await startVendors()
const { addresses } = vendors
const story = storyWith(() => ({ addresses }))

const REQUEST = 'app.dispatch-a-task-to-your-agents-shi'
const rows = ({ page }: AppWindow) => page.getByRole('list', { name: 'Tasks' }).getByRole('listitem')
const row = (main: AppWindow, text: string) => rows(main).filter({ hasText: text })

async function dispatch(main: AppWindow, text: string): Promise<void> {
  await main.type(REQUEST, text)
  await main.page.keyboard.press('Enter')
  await row(main, text).waitFor()
}

/** Hires two agents. One of them may only use the second provider. */
const prepare = (main: AppWindow) => {
  vendors.ollama.offer('first-model', 'second-model')
  return main.page.evaluate(async () => {
    const { agents, providers } = window.tavik
    const workspaceId = 'ws-default'
    const add = (name: string, defaultModel: string): Promise<ProviderConfig> =>
      providers.add({ vendor: 'ollama', name, type: 'local', defaultModel, enabled: true }, '')
    await add('First', 'first-model')
    const second = await add('Second', 'second-model')
    const hire = (name: string, jobTitle: string, aiPermissions?: AIPermissions) => {
      const role = { jobTitle, department: '', primaryResponsibility: '', expertiseTags: [] }
      return agents.create({ workspaceId, name, icon: '', color: '#fff', role, aiPermissions })
    }
    await hire('Mira', 'Research Analyst')
    const allowedProviderIds = [second.id]
    await hire('Tove', 'Bookkeeper', { allowedTools: [], allowedProviderIds, maxTokensPerTask: 1000 })
  })
}

story('a request finds its agent and its model, and its row tells how it goes', async ({ app }) => {
  const main = await app.window()
  await prepare(main)
  await main.show('telemetry')

  vendors.ollama.next({ text: 'The first five match. And so on', ending: 'silence' })
  await main.type(REQUEST, 'Do the bookkeeping for March')
  await main.control('app.play-click-2').dblclick()
  await row(main, 'Tove · since').getByText('The first five match.').waitFor()
  expect(vendors.ollama.asked.at(-1)?.body.model).toBe('second-model')
  expect(await rows(main).count()).toBe(1)

  vendors.ollama.next({ status: 400, text: 'Too much' })
  await dispatch(main, 'Research three lamps')
  await row(main, 'Mira').getByText('Too much').waitFor()
  expect(vendors.ollama.asked.at(-1)?.body.model).toBe('first-model')

  // Words such as "draw" don't make this a request for a picture.
  vendors.ollama.next('Drawn in words.')
  await main.invoke('app.dispatch-provider', '')
  await dispatch(main, 'Draw a picture of a lamp')
  await row(main, 'Draw a picture').getByText('Done').waitFor()
  await expect(main.invoke('app.dispatch-agent', 'nobody')).rejects.toThrow('can’t be chosen here')
})

story(
  'an agent with one provider reaches no other: not for a picture, nor again, nor once it is gone',
  async ({ start }) => {
    const app = await start({ addresses })
    const main = await app.window()
    await prepare(main)
    await main.page.evaluate(async () => {
      const paid = {
        vendor: 'openai',
        name: 'Paid',
        type: 'cloud',
        defaultModel: 'gpt-4o',
        enabled: true,
      } as const
      await window.tavik.providers.add(paid, 'key')
    })
    await main.show('telemetry')
    const refused = (reason: string) => main.page.getByRole('alert').filter({ hasText: reason }).waitFor()
    const paidCalls = vendors.openai.asked.length

    vendors.ollama.next({ status: 400, text: 'Too much' })
    await dispatch(main, 'Do the bookkeeping for March')
    await row(main, 'Tove').getByText('Too much').waitFor()

    await main.invoke('app.output-type', 'image')
    await main.type(REQUEST, 'Do the bookkeeping as a picture')
    await main.click('app.play-click-2')
    await refused('do this kind of work')

    await main.page.evaluate(async () => {
      const second = (await window.tavik.providers.list()).find(({ name }) => name === 'Second')
      await window.tavik.providers.remove(second?.id ?? '')
    })
    await main.invoke('app.output-type', 'text')
    await main.click('app.play-click-2')
    await refused('Second was removed')
    await row(main, 'March').getByRole('button').first().click()
    await main.click('taskDetail.retry')
    await main.page.getByRole('dialog').getByText('Second was removed').waitFor()
    expect(vendors.openai.asked).toHaveLength(paidCalls)
  },
)

story('what the wand has written late takes the place of no newer text', async ({ start }) => {
  const main = await (await start({ addresses })).window()
  await prepare(main)
  await main.show('telemetry')
  const { promise: isWritten, resolve: write } = Promise.withResolvers<void>()
  vendors.ollama.next({ text: 'Write a poem about green tea, in four lines.', until: isWritten })
  const before = vendors.ollama.asked.length
  await main.type(REQUEST, 'poem about tea')
  await main.click('app.optimize-prompt-with-ai-magic-wand')
  await expect.poll(() => vendors.ollama.asked.length).toBeGreaterThan(before)
  await main.show('approvals')
  await main.show('telemetry')
  await main.type(REQUEST, 'Sort the bills')
  write()
  await main.page.waitForTimeout(1000)
  expect(await main.read(REQUEST)).toBe('Sort the bills')
})

story('a deleted task comes back as what it was', async ({ app }) => {
  const main = await app.window()
  await main.show('telemetry')
  const [id] = await main.page.evaluate(async () => {
    const given = { workspaceId: 'ws-default', agentId: 'a', agentName: 'Ana', agentColor: '#fff' }
    const task = await window.tavik.tasks.create({ ...given, text: 'Sort the bills', status: 'error' })
    return [task.id]
  })
  const failed = row(main, 'Sort the bills')
  await failed.hover()
  await main.click(`app.del.${id}`)
  await main.click(`app.del.${id}.confirm`)
  await failed.waitFor({ state: 'detached' })
  await main.click('app.play-click.deleted')
  await main.click(`app.restore.${id}`)
  await main.click('app.play-click.all')
  await failed.getByText('Failed').waitFor()

  await failed.hover()
  await main.click(`app.del.${id}`)
  await main.click(`app.del.${id}.confirm`)
  await main.click('app.play-click.deleted')
  await main.click(`app.purge.${id}`)
  await main.click(`app.purge.${id}.confirm`)
  await failed.waitFor({ state: 'detached' })
  expect(app.home.query(`SELECT * FROM tasks WHERE id = '${id}'`)).toEqual([])
})

story('that a task has only written a text is seen beside the longest names', async ({ app }) => {
  const main = await app.window()
  await main.show('telemetry')
  await main.click('app.play-click.all')
  await main.page.evaluate(() => {
    const step = { id: 's', request: 'Remind Ann', workflowName: 'Answer each enquiry of a customer' }
    const agent = { agentId: 'a', agentName: 'Marketing Assistant', agentColor: '#fff' }
    const given = { workspaceId: 'ws-default', text: 'Remind Ann', status: 'done', ...agent } as const
    return window.tavik.tasks.create({ ...given, meta: { step } })
  })
  const mark = row(main, 'Remind Ann').getByText('Only text')
  const isWhole = ({ scrollWidth, clientWidth, parentElement }: HTMLElement) =>
    scrollWidth <= clientWidth && Number(parentElement?.scrollWidth) <= Number(parentElement?.clientWidth)
  expect(await mark.evaluate(isWhole)).toBe(true)
})

story('of many tasks that end at once none is missing', async ({ start }) => {
  const main = await (await start()).window()
  await main.show('telemetry')
  await main.page.getByText('Write above what is to be done').waitFor()
  await main.page.evaluate(async () => {
    const { tasks } = window.tavik
    const given = { workspaceId: 'ws-default', text: 'Sort', agentId: 'a', agentName: 'Ana', agentColor: '' }
    const made = await Promise.all(Array.from({ length: 60 }, () => tasks.create(given)))
    await Promise.all(made.map(({ id }) => tasks.update(id, { status: 'done' })))
  })
  await main.page.getByRole('button', { name: 'Done 60' }).waitFor()
})

story(
  'ten thousand tasks scroll smoothly, and the last is reached by the chief and found by its words',
  async ({ start }) => {
    const app = await start({ addresses })
    const main = await app.window()
    await main.show('memory')
    const database = new DatabaseSync(app.home.inside('DuvevOV/workspace/duvevov.db'), { timeout: 5000 })
    database.exec(`
    WITH RECURSIVE numbers (n) AS (SELECT 0 UNION ALL SELECT n + 1 FROM numbers WHERE n < 9999)
    INSERT INTO tasks (id, workspace_id, text, status, agent_id, agent_name, result, meta, created_at)
    SELECT 'task-' || n, 'ws-default', 'Task ' || n, 'done', 'a', 'Ana', hex(zeroblob(2000)), '{}',
      strftime('%Y-%m-%dT%H:%M:%fZ', 'now', '-' || n || ' minutes')
    FROM numbers`)
    database.close()
    await main.show('telemetry')
    await row(main, 'Task 0').waitFor()

    const usual = await main.page.evaluate(async () => {
      const list = document.querySelector('[aria-label="Tasks"]') as HTMLElement
      const frame = () => new Promise<number>(requestAnimationFrame)
      const waits: number[] = []
      let last = await frame()
      for (let step = 0; step < 60; step++) {
        list.scrollTop += 2500
        const next = await frame()
        waits.push(next - last)
        last = next
      }
      return waits.toSorted((a, b) => a - b)[30]
    })
    expect(usual).toBeLessThan(100)
    expect(await rows(main).count()).toBeLessThan(60)

    const run = await main.page.evaluate(() =>
      window.__tvkPlayer.run({ id: 'task.read', steps: [{ controlId: 'app.detail-task.task-9999' }] }),
    )
    expect(run.status).toBe('completed')
    await main.page.getByRole('dialog').getByText('Task 9999').first().waitFor()
    await main.page.keyboard.press('Escape')
    await main.type('app.search-tasks', '9999 ana')
    await expect.poll(() => rows(main).allInnerTexts()).toHaveLength(1)
    await row(main, 'Task 9999').waitFor()
  },
)
