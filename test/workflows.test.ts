/*
 * Runs workflows with hired agents and checks what the user sees and what the database keeps. The
 * tests draw a workflow from steps and ways, start it with run or the schedule, and let scripted
 * vendors answer for the agents. Supervised agents pause for the user, whom decide replaces, while
 * autonomous ones go on alone. Answers queued with next are used up once, so each has to be set
 * right before the run it is meant for. Some tests kill the app midway and go on in a second one
 * with the same home.
 */
import { expect } from 'vitest'
import { hire } from './hire.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import { serveMedia } from './vendors/media.ts'
import type { AppWindow } from './window.ts'
import { type Draft, draw, run } from './workflow.ts'

const vendors = await startVendors()
const { addresses, ollama } = vendors
const story = storyWith(() => ({ addresses }))

/** Answers a question of a run's step in place of the user. */
const decide = (
  main: AppWindow,
  runId: string,
  request: string,
  act: 'approve' | 'skip' | { branch: string },
) =>
  main.page.evaluate(
    async ([runId, request, act]) => {
      // This function runs in the page and can't see the variables around it, so the run, the text
      // and the act are handed over as arguments.
      const { workflows } = window.tavik
      const task = (await workflows.getRunTasks(runId)).find(({ text }) => text.includes(request))
      const id = task?.id ?? ''
      // The two words are also the names of the methods to call. An object instead carries the
      // branch that replaces the agent's choice.
      return typeof act === 'string' ? workflows[act](id) : workflows.overrideBranch(id, act.branch)
    },
    [runId, request, act] as const,
  )

/**
 * Finds a row by any part of its text, so the text has to occur in one row only where a single
 * element is awaited.
 */
const row = ({ page }: AppWindow, text: string) =>
  page.getByRole('list', { name: 'Tasks' }).getByRole('listitem').filter({ hasText: text })

/**
 * The first step leads to two that run side by side and meet again at the decision. Only one of
 * the last two steps is then taken.
 */
const SPRING: readonly Draft[] = [
  { name: 'List the lamps in stock', agent: 'Mira' },
  { name: 'Write product texts', agent: 'Otto' },
  { name: 'Add up the prices', agent: 'Juno' },
  { name: 'Is the range ready?', agent: 'Pell', nodeType: 'decision' },
  { name: 'Announce the range', agent: 'Mira' },
  { name: 'Order more lamps', agent: 'Otto' },
]
/**
 * Each way reads from, to and, behind a colon, the branch of the decision that leads there.
 */
const WAYS = [
  'List the lamps in stock > Write product texts',
  'List the lamps in stock > Add up the prices',
  'Write product texts > Is the range ready?',
  'Add up the prices > Is the range ready?',
  'Is the range ready? > Announce the range: Ready',
  'Is the range ready? > Order more lamps: Not yet',
]

story('several agents do one piece of work, and the user decides where they ask', async ({ app }) => {
  await hire(await app.window(), {
    Mira: 'autonomous',
    Otto: 'supervised',
    Juno: 'autonomous',
    Pell: 'supervised',
  })
  const main = await app.window()
  await main.show('telemetry')
  const says = (request: string, text: string) => row(main, request).getByText(text).waitFor()
  // A decision is known by its labels, joined with a bar. The prices come slowly, 400 characters
  // at a limited rate, so that Juno is still at work when the product texts are approved and the
  // decision can be seen waiting for her.
  ollama.always(({ body }) => {
    const asked: string = body.messages.at(-1).content
    if (asked.includes('Ready | Not yet')) return 'Ready'
    if (asked.endsWith('Add up the prices')) return { text: 'Arden costs 61. '.repeat(25), rate: 20 }
    return 'Arden, Tallow and Fen.'
  })

  const id = await run(main, await draw(main, 'Spring range', SPRING, ...WAYS))
  await says('Write product texts', 'Needs your approval')
  await says('Write product texts', 'step 2 of Spring range')
  await says('Add up the prices', 'Arden costs 61.')
  expect(await decide(main, id, 'Write product texts', 'approve')).toBe(true)
  await says('Is the range ready?', 'Still waiting on: Add up the prices')
  await says('Is the range ready?', 'Has chosen “Ready”')
  // The label is Not yet, so a branch is found whatever its case. The user's choice takes the
  // place of the agent's Ready.
  expect(await decide(main, id, 'Is the range ready?', { branch: 'not yet' })).toBe(true)
  await says('Order more lamps', 'Needs your approval')
  expect(await decide(main, id, 'Order more lamps', 'skip')).toBe(true)
  await says('Order more lamps', 'Void')
  // Counted after the other branch has settled. The step on the branch not taken never gets a row,
  // whereas the skipped one stays and is marked Void.
  expect(await row(main, 'Announce the range').count()).toBe(0)

  await main.page.evaluate(() => window.tavik.chief.saveConfig({ onboardingComplete: true }))
  await main.page.evaluate(() => window.tavik.chief.chat('s', 'How did it go?', 't'))
  // The last request is now the chief's. All its messages are searched, since the news of the run
  // need not be in the last one.
  expect(JSON.stringify(ollama.asked.at(-1)?.body.messages)).toMatch(
    /runCompleted \(Only text\): .*Spring range/,
  )
})

/**
 * Gives one line such as "done waiting_join", so that a whole run can be compared at once. A step
 * without a task is missing from it.
 */
const statuses = (main: AppWindow, runId: string) =>
  main.page.evaluate(
    async id => (await window.tavik.workflows.getRunTasks(id)).map(({ status }) => status).join(' '),
    runId,
  )

story('what waits for the user outlives a crash, and what was at work says so', async ({ home, start }) => {
  const app = await start({ home, addresses })
  await hire(await app.window(), { Mira: 'autonomous', Otto: 'supervised' })
  const main = await app.window()
  ollama.always(({ body }) => (body.messages.at(-1).content.endsWith('Yes | No') ? 'Yes' : 'Said.'))
  const steps: readonly Draft[] = [
    { name: 'Write', agent: 'Otto' },
    { name: 'Draw', agent: 'Otto' },
    { name: 'Publish?', agent: 'Otto', nodeType: 'decision' },
    { name: 'List', agent: 'Mira' },
    { name: 'Gather', agent: 'Mira' },
    { name: 'Publish', agent: 'Mira' },
  ]
  const ways = ['Write > Gather', 'Draw > Gather', 'List > Gather', 'Publish? > Publish: Yes']
  const waiting = await run(main, await draw(main, 'Magazine', steps, ...ways))
  // Five of the six steps have a task. Nothing leads to the first four, so they begin at once:
  // Otto's two texts and his decision pause, and Mira's list is done. Gather waits for the others,
  // and Publish has no task before the decision is approved.
  await expect
    .poll(() => statuses(main, waiting))
    .toBe('paused_approval paused_approval paused_decision done waiting_join')
  // Queued only when the first run has come to rest, or one of its steps could take this answer.
  // The silence keeps the letter running until the kill.
  ollama.next({ text: 'Half', ending: 'silence' })
  const writing = await run(main, await draw(main, 'Letter', [{ name: 'Write a letter', agent: 'Mira' }]))
  await expect.poll(() => statuses(main, writing)).toBe('running')
  await app.kill()

  const again = await (await start({ home, addresses })).window()
  await again.show('telemetry')
  await row(again, 'Write a letter').getByText('Task interrupted').waitFor()
  expect(await decide(again, waiting, 'Draw', 'approve')).toBe(true)
  expect(await decide(again, waiting, 'Publish?', 'approve')).toBe(true)
  // The last of the three that lead to Gather, which can start only now. Publish has come from the
  // approved decision, which makes six tasks.
  expect(await decide(again, waiting, 'Write', 'approve')).toBe(true)
  await expect.poll(() => statuses(again, waiting)).toBe('done done done done done done')
  // The magazine completes after the restart. The letter was being written during the kill and
  // counts as failed.
  expect(home.query('SELECT status, count(*) AS runs FROM workflow_runs GROUP BY status')).toEqual([
    { status: 'completed', runs: 1 },
    { status: 'failed', runs: 1 },
  ])
})

story(
  'what a scheduled run has left out stands in each place, in the same words',
  async ({ home, start }) => {
    const app = await start({ home, addresses, fromSources: true })
    await hire(await app.window(), { Mira: 'autonomous', Otto: 'supervised' })
    const main = await app.window()
    ollama.always(({ body }) => (JSON.stringify(body.messages.at(-1)).includes('Yes | No') ? 'Yes' : 'Said.'))
    const steps: readonly Draft[] = [
      { name: 'Is it due?', agent: 'Mira', nodeType: 'decision' },
      { name: 'Pay', agent: 'Otto' },
      { name: 'Remind', agent: 'Mira' },
      { name: 'List', agent: 'Mira' },
      { name: 'Report', agent: 'Mira' },
    ]
    // Report needs both List and Remind. The answer Yes leads to Pay, so Remind never runs and
    // Report can't begin although List is done.
    const ways = ['Is it due? > Pay: Yes', 'Is it due? > Remind: No', 'List > Report', 'Remind > Report']
    const id = await draw(main, 'Invoices', steps, ...ways)
    await main.page.evaluate(async workflowId => {
      // The schedule comes first and the time of the next run is then put back to 1970, which
      // makes the workflow due at once.
      await window.tavik.workflows.setSchedule(workflowId, 'daily 07:00')
      await window.tavik.workflows.update(workflowId, { nextRunAt: new Date(0).toISOString() })
    }, id)
    await main.show('memory')
    // Starts what is due directly, so the test need not wait for a timer.
    await app.call('workflows', 'startDueWorkflows')
    const waiting = () => home.query("SELECT id FROM tasks WHERE status = 'paused_approval'")
    await expect.poll(waiting).toHaveLength(1)
    await app.kill()

    const again = await (await start({ home, addresses })).window()
    const { page } = again
    await again.show('workflows')
    await page.getByText('1 step waits for you').waitFor()
    await again.show('approvals')
    // The id is read from the database, where the waiting task has outlived the kill.
    await again.click(`approvals.approve.${waiting()[0]?.id}`)
    await again.show('workflows')
    await page.getByText('Last run done in part').waitFor()
    await again.click(`workflows.selected.${id}`)
    // Locators are looked up anew at each use, so the same reason can be awaited here and again in
    // the view of events.
    const view = page.locator('section[data-tvk-read-surface]')
    const reason = view.getByText(
      '“Report” never began: it waits for all that lead to it, and nothing came from “Remind”.',
    )
    await reason.waitFor()
    // Has to be exact, since "Last run done in part" contains these words too.
    await page.getByText('done in part', { exact: true }).waitFor()
    await again.show('events')
    await page.getByText('Workflow done in part').waitFor()
    await reason.waitFor()
  },
)

story('another vendor takes over from one that fails in the middle of a step', async ({ app }) => {
  await hire(await app.window(), { Mira: 'autonomous' })
  const main = await app.window()
  await main.page.evaluate(() =>
    window.tavik.providers.add(
      { vendor: 'lmstudio', name: 'Studio', type: 'local', defaultModel: '', enabled: true },
      '',
    ),
  )
  await main.show('telemetry')
  // Ollama breaks off after some text has already arrived, which is harder than failing at once:
  // the half answer must not be joined to the one of the second vendor.
  ollama.next({ text: 'Half of ', ending: 'break' })
  vendors.lmstudio.next('The whole answer.')
  await run(main, await draw(main, 'Letter', [{ name: 'Write a letter', agent: 'Mira' }]))
  await row(main, 'Write a letter').getByText('Done').waitFor()
  await row(main, 'Write a letter').getByRole('button').first().click()
  await main.click('taskDetail.preview-artifact')
  const artifact = main.page.getByRole('dialog', { name: 'Artifact' })
  await artifact.getByText('The whole answer.').waitFor()
  await artifact.getByText('LM Studio').waitFor()
  // Counted once the whole answer is on the screen. Before that, zero would prove nothing.
  expect(await artifact.getByText('Half of').count()).toBe(0)
})

story('a step draws a picture, and one that needs a service says that there is none yet', async ({ app }) => {
  serveMedia(vendors)
  await hire(await app.window(), { Mira: 'autonomous' })
  const main = await app.window()
  await main.page.evaluate(() => {
    const cloud = {
      vendor: 'openai',
      name: 'OpenAI',
      type: 'cloud',
      defaultModel: '',
      enabled: true,
    } as const
    return window.tavik.providers.add(cloud, 'key')
  })
  await main.show('telemetry')
  // The second step names a platform but no place on it, so it ends with a message instead of an
  // act. No ways are drawn between the two.
  const steps = [
    { name: 'Draw a lamp', agent: 'Mira', outputType: 'Image' },
    { name: 'Post it', agent: 'Mira', outputType: 'PlatformAction', stepConfig: { platformId: 'github' } },
  ] as const
  await run(main, await draw(main, 'Poster', steps))
  await row(main, 'Post it').getByText('doesn’t say where it acts').waitFor()
  await row(main, 'Draw a lamp').getByRole('button').first().click()
  await main.page.getByRole('img', { name: 'Generated' }).waitFor()
})

story('whoever deletes an agent is told what it is at work on, and that ends', async ({ app }) => {
  await hire(await app.window(), { Ben: 'autonomous' })
  const main = await app.window()
  // The silence keeps Ben's task running, so that there is something to end when he is deleted.
  ollama.next({ text: 'Dear Ada,', ending: 'silence' })
  await run(main, await draw(main, 'Letters', [{ name: 'Write to Ada', agent: 'Ben' }]))
  const ben = await main.page.evaluate(
    async () => (await window.tavik.agents.list('ws-default')).find(({ name }) => name === 'Ben')?.id ?? '',
  )
  const standing = () => app.home.query('SELECT status FROM tasks WHERE agent_id = ?', ben)
  await expect.poll(standing).toEqual([{ status: 'running' }])

  await main.click('app.openSettings')
  await main.click('settings.tab.agents')
  await main.click(`settings.delete.${ben}`)
  await main.page.getByText('Ben is at work on “Write to Ada”').waitFor()
  await main.click(`settings.delete.${ben}.confirm`)
  // The row is still found under Ben's id after he is gone: his task is cancelled, not removed.
  await expect.poll(standing).toEqual([{ status: 'cancelled' }])
})
