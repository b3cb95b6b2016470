/*
 * Runs the app twice on one home folder to check what outlives a killed process. The first run
 * makes a client and a project through the window, then an agent, a task, a memory entry and a
 * provider through `window.tavik`, and keeps the answers in `made`. Between the runs the test
 * searches the files of the folder for the provider's key. The second run reads the same things
 * back, and they are compared with `made`, except for the task, whose state changes when its
 * process ends.
 */
import { lstatSync, readFileSync } from 'node:fs'
import { expect } from 'vitest'
import { OPERATOR } from './signIn.ts'
import { story } from './story.ts'

/**
 * The same string is given to the provider and then searched for in the files, so it has to be
 * distinctive: a short or common one could turn up in an unrelated file and fail the test.
 */
const KEY = 'sk-lantern-4815162342'

story(
  'everything is still there after the process was killed, and no key is readable',
  async ({ home, start }) => {
    const app = await start({ home })
    const main = await app.window()
    await main.click('projectSwitcher.toggle-open')
    await main.click('projectSwitcher.new-client')
    await main.type('projectSwitcher.client-name', 'Orrin & Vale')
    await main.click('projectSwitcher.add-3')
    await main.click('projectSwitcher.new-project')
    await main.type('projectSwitcher.project-name-2', 'Catalogue')
    await main.page.keyboard.press('Enter')
    // The whole table is compared, so a second project or a duplicate fails here too. Polling
    // gives the save time to finish, which has to happen before the process is killed.
    await expect.poll(() => home.query('SELECT name FROM projects')).toEqual([{ name: 'Catalogue' }])

    // The function runs in the page and can't see the variables of this test, so the key goes in
    // as an argument. What it returns is copied back, so it has to be plain data.
    const made = await main.page.evaluate(async key => {
      const { agents, memory, providers, tasks } = window.tavik
      const workspaceId = 'ws-default'
      const { agent } = await agents.create({ workspaceId, name: 'Ada', icon: '🦉', color: '#4A9EFF' })
      const ada = { agentId: agent.id, agentName: agent.name, agentColor: agent.color }
      const task = await tasks.create({ workspaceId, text: 'List the lamps', ...ada })
      const entry = await memory.set({ workspaceId, key: 'lamps', value: 'seven', scope: 'global' })
      // `as const` keeps the literal types, so that `'cloud'` isn't widened to `string` when the
      // object is spread into the call below.
      const vendor = { vendor: 'openai', name: 'OpenAI', type: 'cloud', defaultModel: 'gpt-4o' } as const
      const provider = await providers.add({ ...vendor, enabled: true }, key)
      // These names have to match those that the second run returns, because the two objects are
      // compared as a whole at the end.
      return { agent, task, entry, provider }
    }, KEY)
    await app.kill()

    // `lstatSync` doesn't follow links. A link whose target is gone therefore counts as no file,
    // where `statSync` would throw, and folders are left out because `readFileSync` can't read
    // them.
    const isFile = (name: string) => lstatSync(home.inside(name)).isFile()
    // `includes` on a buffer looks for the bytes of the key, so binary files such as a database
    // are searched as well. It finds the key as plain text, not in an encoded or encrypted form.
    const withKey = () =>
      home.listing().filter(name => isFile(name) && readFileSync(home.inside(name)).includes(KEY))
    // The browser is still removing files, so one can vanish before it is read.
    await expect.poll(withKey).toEqual([])
    // Without this, the search above would also pass if the key had never been stored. The file is
    // recognised by the provider's id at the end of its name.
    await expect.poll(() => home.listing().some(name => name.endsWith(`${made.provider.id}.key`))).toBe(true)

    // The second start gets the same `home` and nothing else from the first, so what it shows has
    // to come from that folder.
    const again = await (await start({ home })).window()
    await expect
      .poll(() => again.read('projectSwitcher.toggle-open'))
      .toMatchObject({ text: 'Orrin & Vale → Catalogue' })
    // The agent, the task and the key are looked up by the ids from the first run, the memory
    // entry by its workspace and key. The provider is taken as the first in the list, so another
    // one before it would fail the comparison.
    const found = await again.page.evaluate(async ({ agent, task, provider }) => {
      const { agents, auth, memory, providers, tasks } = window.tavik
      return {
        agent: await agents.get(agent.id),
        task: await tasks.get(task.id),
        entry: await memory.get('ws-default', 'lamps'),
        provider: (await providers.list())[0],
        hasKey: await providers.hasKey(provider.id),
        operator: (await auth.getUser())?.username,
      }
    }, made)
    // A task that was still waiting is told to be interrupted.
    const task = {
      ...made.task,
      status: 'error',
      error: expect.any(String),
      completedAt: expect.any(String),
    }
    // `task` comes after the spread and so replaces `made.task`, while the agent, the entry and
    // the provider have to be as they were when made. `hasKey` shows that the key is still known
    // after the restart, although no file shows it as text.
    expect(found).toEqual({ ...made, task, hasKey: true, operator: OPERATOR.username })
  },
)
