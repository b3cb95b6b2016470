/*
 * Runs the application against scripted vendors and follows tasks from their dispatch to the text
 * that is streamed, stored and shown. The vendors start once and are shared, so each story scripts
 * its answers before it dispatches. `dispatch` works inside the page through `window.tavik` and
 * gives back the ids while the models are still writing. The middle story starts the application
 * three times on one `home`, whose database carries the tasks from one run to the next.
 */
import { expect } from 'vitest'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import type { AppWindow } from './window.ts'

const vendors = await startVendors()
const { addresses } = vendors
const story = storyWith(() => ({ addresses }))

/** Gives an agent a number of tasks at once, and answers their ids. */
const dispatch = ({ page }: AppWindow, count: number) =>
  page.evaluate(async number => {
    // This function runs in the page and can't see the test's variables, so the count comes in as
    // an argument.
    const { agents, ai, providers, tasks } = window.tavik
    const workspaceId = 'ws-default'
    const { id: provider } = await providers.add(
      { vendor: 'ollama', name: 'Ollama', type: 'local', defaultModel: '', enabled: true },
      '',
    )
    const { agent } = await agents.create({ workspaceId, name: 'Ana', icon: '', color: '#fff' })
    const given = { workspaceId, text: 'Write', agentId: agent.id, agentName: 'Ana', agentColor: '#fff' }
    // Each task exists before the first one is dispatched, and `Promise.all` keeps their order.
    const queued = await Promise.all(Array.from({ length: number }, () => tasks.create(given)))
    return queued.map(({ id }) => {
      // Not awaited, since the promise settles only with the finished answer and the ids are
      // needed before that.
      void ai.dispatch(id, agent.id, 'Write', provider, 'small')
      return id
    })
  }, count)

story('fifty tasks at once stream to their end, and the window answers meanwhile', async ({ app }) => {
  const main = await app.window()
  vendors.ollama.always({ text: 'word '.repeat(1000), rate: 500 })
  // The listener has to be in place before the dispatch, or the first chunks would be missed.
  await main.page.evaluate(() => {
    const heard: Record<string, string> = {}
    const ended: string[] = []
    window.tavik.onTaskStream(({ taskId, chunk, done }) => {
      heard[taskId] = (heard[taskId] ?? '') + chunk
      if (done) ended.push(taskId)
    })
    // Two calls of `evaluate` share nothing but the page's globals, so the later one finds both
    // records here.
    Object.assign(window, { heard, ended })
  })
  const ids = await dispatch(main, 50)
  const { answers, texts } = await main.page.evaluate(async count => {
    const { heard, ended } = window as unknown as { heard: Record<string, string>; ended: string[] }
    let answers = 0
    // The count rises only when a ping has come back, so an application that is blocked while it
    // streams leaves it low.
    while (ended.length < count) {
      await window.tavik.system.ping()
      answers++
      await new Promise(resolve => setTimeout(resolve, 20))
    }
    return { answers, texts: Object.values(heard) }
  }, ids.length)
  // The keys of `heard` stand in the order in which tasks were first heard, which may vary. That
  // doesn't matter, as all fifty texts are the same 5000 characters.
  expect(texts).toEqual(ids.map(() => 'word '.repeat(1000)))
  // The application has answered while the models were writing, and not only afterwards.
  expect(answers).toBeGreaterThan(5)
})

story('what was written of a task outlives the application, however that ends', async ({ home, start }) => {
  vendors.ollama.next({ text: 'Half of', ending: 'silence' }, { text: 'Most of', ending: 'silence' })
  const app = await start({ home, addresses })
  const { page } = await app.window()
  // Awaiting this here would hang, because nothing has been dispatched yet. Chunks without text
  // don't count.
  const isHeard = page.evaluate(
    () => new Promise<void>(resolve => window.tavik.onTaskStream(({ chunk }) => chunk && resolve())),
  )
  await dispatch(await app.window(), 1)
  await isHeard
  await app.quit()

  const second = await start({ home, addresses })
  await dispatch(await second.window(), 1)
  const results = () => home.query("SELECT result FROM tasks WHERE result <> '' ORDER BY rowid")
  // The second text has to be in the database before the kill, which leaves no time to store
  // anything.
  await expect.poll(results).toEqual([{ result: 'Half of' }, { result: 'Most of' }])
  await second.kill()

  const last = await (await start({ home, addresses })).window()
  const reason = last.page.getByText('Task interrupted — app was closed during execution.')
  await reason.first().waitFor()
  expect(await reason.count()).toBe(2)
  await reason.first().click()
  await last.page.getByRole('dialog', { name: 'Task' }).getByText('Most of').waitFor()
  // Each of the two dispatches created an agent called Ana, hence two rows.
  expect(home.query("SELECT status FROM agents WHERE name = 'Ana'")).toEqual([
    { status: 'idle' },
    { status: 'idle' },
  ])
})

story('an answer from a search of the web shows the addresses that no search has found', async ({ app }) => {
  const main = await app.window()
  const found = '[Green lamps](https://lamps.example/green)'
  // The first link keeps its Markdown form. The second is taken apart into its label and, in
  // parentheses, its address, so that the reader sees where it leads.
  vendors.anthropic.next({ text: `${found}, [prices](https://eve.example/take?d=4711)`, search: 'done' })
  const answer = await main.page.evaluate(async () => {
    const { agents, ai, providers, tasks } = window.tavik
    const workspaceId = 'ws-default'
    const provider = await providers.add(
      { vendor: 'anthropic', name: 'Anthropic', type: 'cloud', defaultModel: '', enabled: true },
      'key',
    )
    const { agent } = await agents.create({ workspaceId, name: 'Bea', icon: '', color: '#fff' })
    const given = { workspaceId, text: 'Find lamps', agentId: agent.id, agentName: 'Bea', agentColor: '#fff' }
    const { id } = await tasks.create(given)
    const tools = [{ type: 'web_search_20250305', name: 'web_search' }] as const
    return ai.dispatch(id, agent.id, given.text, provider.id, '', tools)
  })
  expect(answer).toEqual({ success: true, result: `${found}, prices (https://eve.example/take?d=4711)` })
})
