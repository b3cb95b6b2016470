/*
 * Checks what happens to a working agent when the application is closed, changes its workspace,
 * quits or is shut down by the system. `beginTask` leaves a task that has written “Dear” and then
 * hangs, so something is surely at work when a story tries to end the application. The stories
 * then count the message boxes in `person.notices` and compare the way the process ended. The list
 * of notices grows over the whole run of an application, so the expected counts include earlier
 * questions.
 */
import { expect } from 'vitest'
import type { App } from './app.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'

const vendors = await startVendors()
const { addresses } = vendors
const story = storyWith(() => ({ addresses }))

const questions = ({ person }: App) =>
  person.notices.filter(({ kind }) => kind === 'dialog.showMessageBox').map(({ details }) => details)
/**
 * The first button goes on with the ending. The question's default and its cancel button are both
 * the second, number 1.
 */
const goOn = { response: 0 }

/** Gives an agent a task that never ends by itself. */
async function beginTask(app: App): Promise<void> {
  vendors.openai.next({ text: 'Dear', ending: 'silence' })
  const { page } = await app.window()
  await page.evaluate(async () => {
    const { agents, ai, providers, tasks } = window.tavik
    const workspaceId = 'ws-default'
    const provider = await providers.add(
      { vendor: 'openai', name: 'OpenAI', type: 'cloud', defaultModel: 'gpt-4o', enabled: true },
      'key',
    )
    const { agent } = await agents.create({ workspaceId, name: 'Ana', icon: '', color: '#fff' })
    const text = 'Write a letter'
    const task = await tasks.create({
      workspaceId,
      text,
      agentId: agent.id,
      agentName: 'Ana',
      agentColor: '',
    })
    // Listening starts before the dispatch, and the wait ends with the first chunk that has text.
    // The dispatch itself can't be awaited, since this answer never ends.
    const heard = new Promise<void>(resolve => window.tavik.onTaskStream(({ chunk }) => chunk && resolve()))
    void ai.dispatch(task.id, agent.id, text, provider.id, 'gpt-4o')
    await heard
  })
}

story(
  'the window closes at once, unless something is at work: then only after a question',
  async ({ start }) => {
    const idle = await start({ addresses })
    const { page } = await idle.window()
    await page.evaluate(() => void window.tavik.window.close())
    expect(await idle.ended).toBe(0)
    expect(questions(idle)).toEqual([])

    const app = await start({ addresses })
    await beginTask(app)
    const main = await app.window()
    const close = () => main.page.evaluate(() => void window.tavik.window.close())
    // No answer has been prepared for this question, and the window stays. The ping below shows
    // that the application still works.
    await close()
    await expect
      .poll(() => questions(app))
      .toMatchObject([
        { detail: expect.stringContaining('“Write a letter” (Ana)'), defaultId: 1, cancelId: 1 },
      ])
    expect(await main.page.evaluate(() => window.tavik.system.ping())).toMatchObject({ ok: true })

    app.person.answer('dialog.showMessageBox', goOn)
    await close()
    expect(await app.ended).toBe(0)
    // One question from the refused attempt and one from the accepted attempt.
    expect(questions(app)).toHaveLength(2)
  },
)

story(
  'another workspace opens after one question, and the system may always end it',
  async ({ home, start }) => {
    const app = await start({ home, addresses })
    await beginTask(app)
    const { page } = await app.window()
    const change = () =>
      page.evaluate(async parent => {
        // The first attempt creates “Second” and is then refused the switch. The next one finds it
        // in the list and only switches, instead of creating the name twice.
        const { workspaces } = await window.tavik.workspaces.list()
        const second = workspaces.find(({ name }) => name === 'Second')
        const created = second
          ? { ok: true, entry: second }
          : await window.tavik.workspaces.create(parent, 'Second')
        return created.ok ? window.tavik.workspaces.switch(created.entry.id) : created
      }, home.path)
    expect(await change()).toMatchObject({ ok: false, error: expect.stringContaining('You stayed') })
    app.person.answer('dialog.showMessageBox', goOn)
    expect(await change()).toMatchObject({ ok: true })
    expect(await app.ended).toBe(0)
    expect(questions(app)).toHaveLength(2)

    const again = await start({ home, addresses })
    await beginTask(again)
    // This ending asks nothing, although the task is still running, and the process still exits
    // with 0.
    expect(await again.quit()).toBe(0)
    expect(questions(again)).toEqual([])
  },
)

story(
  'as if on Windows, the cockpit closes while an agent works, wherever the main window is',
  async ({ start }) => {
    const app = await start({ addresses, platform: 'win32' })
    await beginTask(app)
    const { page } = await app.window()
    const toggle = () => app.orb('overlayBridge.cockpitToggle()')
    const isOpen = async () => (await app.person.look()).some(({ title }) => title.includes('Cockpit'))
    // Minimising comes first, because after the closing there may be no page left to call. The
    // closing may also cut off its own answer, hence the `catch`.
    const leaveBy = [
      () => page.evaluate(() => void window.tavik.window.minimize()),
      () => page.evaluate(() => void window.tavik.window.close()).catch(() => {}),
    ]
    for (const leave of leaveBy) {
      // The first toggle opens the cockpit while the main window is there. The second comes after
      // the user has left that window, and must close the cockpit, not open another.
      await toggle()
      await app.window('cockpit/index')
      await leave()
      await toggle()
      await expect.poll(isOpen).toBe(false)
    }
    expect(questions(app)).toEqual([])
  },
)

story('as if on macOS, whoever quits while all windows are hidden sees the question', async ({ start }) => {
  const app = await start({ addresses, platform: 'darwin' })
  await beginTask(app)
  const { page } = await app.window()
  const seen = async () => (await app.person.look()).some(({ isSeen }) => isSeen)
  for (const leave of [async () => {}, () => page.evaluate(() => void window.tavik.window.close())]) {
    await leave().catch(() => {})
    // The task goes on after each round, so the next attempt to quit asks again: one question
    // after the first round, two after the second.
    const before = questions(app).length
    app.person.act('app.hide')
    // Without this check, a window that had never been hidden would pass for one that came back
    // with the question.
    expect(await seen()).toBe(false)
    app.person.act('app.quit')
    await expect.poll(() => questions(app).length).toBe(before + 1)
    expect(await seen()).toBe(true)
  }
})

story('what an agent has written outlives the shutdown of Windows', async ({ start, home }) => {
  const app = await start({ home, addresses, platform: 'win32' })
  await beginTask(app)
  app.person.act('powerMonitor.shutdown')
  // The process ends by a signal and not by an exit code, so “Dear” must have been stored before
  // that.
  expect(await app.ended).toBe('SIGKILL')
  expect(home.query('SELECT result FROM tasks')).toEqual([{ result: 'Dear' }])
})
