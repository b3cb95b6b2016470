/*
 * Plays whole stories in the workflow editor: steps are drawn, connected, saved, run and approved
 * in a real window, and the outcome is read from that window, the database and the requests that
 * reached the vendors. A story first hires its agents by name, then either clicks a workflow
 * together or stores one through `window.tavik`, and opens it by its id or its name. Steps of a
 * supervised agent pause for approval, while those of an autonomous one run through, so the choice
 * of agent decides where a run stops. Results that come later are polled. Where nothing may
 * happen, a story waits a fixed time and then reads once.
 */
import { expect } from 'vitest'
import { hire } from './hire.ts'
import { signIn } from './signIn.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import type { AppWindow } from './window.ts'
import { draw, run } from './workflow.ts'

/**
 * Started once and shared by the stories below, so a story that depends on a certain reply sets it
 * itself with `always`.
 */
const vendors = await startVendors()
const story = storyWith(() => ({ addresses: vendors.addresses }))

// The last message decides the reply: a decision that asks "Is it ready?" gets "Yes", which is one
// of its branches, and other steps get a plain sentence.
vendors.ollama.always(({ body }) =>
  JSON.stringify(body.messages.at(-1)).includes('Is it ready') ? 'Yes' : 'Three dozen lamps.',
)

/**
 * `hasText` finds any node that contains the name, in upper or lower case, and `first` takes the
 * earliest. Step names in a story should therefore not contain one another: "Count 1" would also
 * match "Count 10". The locator looks anew at each use, so it still works after the canvas has
 * been drawn again.
 */
const node = ({ page }: AppWindow, name: string) =>
  page.locator('.react-flow__node', { hasText: name }).first()

/**
 * Creates a workflow by hand and returns once the button for a new action is there, so that the
 * caller can add steps at once.
 */
async function create(main: AppWindow, name: string): Promise<void> {
  await main.show('workflows')
  await main.click('workflows.toggle-creating')
  await main.type('workflows.workflow-name', name)
  await main.page.keyboard.press('Enter')
  await main.waitForControl('workflows.action')
}

// Takes `home` and `start` instead of a running app, because the app is killed halfway and a
// second one has to find the same data.
story(
  'a workflow is drawn, scheduled, found after a crash, and answered while it runs',
  async ({ home, start }) => {
    const app = await start({ home, addresses: vendors.addresses })
    await hire(await app.window(), { Juno: 'supervised' })
    const main = await app.window()
    const { page } = main
    await create(main, 'Offer')
    // New steps are named by kind and position, so these become Decision 1, Action 2, Action 3 and
    // Action 4. The names are used below to find them.
    for (const kind of ['decision', 'action', 'action', 'action']) await main.click(`workflows.${kind}`)
    await node(main, 'Action 4').waitFor()

    // Both branches lead to the last step.
    await node(main, 'Decision 1').click()
    await main.type('workflows.what-should-this-agent-decide', 'Is it ready?')
    // The index is the row of the branch: row 0 (Yes) leads to Action 2, and row 1 (No) to Action
    // 3. The row must first be switched to "step" before a target can be chosen in its list.
    for (const [branch, target] of ['Action 2', 'Action 3'].entries()) {
      await page.locator('[data-tvk-control="workflows.upd-branch.step"]').nth(branch).click()
      await page.locator('select[data-tvk-control="workflows.upd-branch"]').nth(branch).selectOption(target)
    }
    await main.click('workflows.btn-5')
    for (const name of ['Action 2', 'Action 3']) {
      await node(main, name).click()
      await main.type('workflows.what-should-this-agent-do', `Do ${name}`)
      await main.click('workflows.target-mode.step')
      await main.control('workflows.sel-2').selectOption('Action 4')
      await main.click('workflows.btn-4')
    }
    await main.click('workflows.auto-layout')
    await page.locator('.react-flow__node-trigger').click()
    await main.click('workflows.trigger-type.scheduled')
    await main.type('workflows.time', '07:45')
    await main.click('workflows.btn')
    await page.getByText('Next:').waitFor()
    // Two connections leave the decision, and one leads from each of Action 2 and Action 3 to
    // Action 4. They must be in the database before the app is killed, as the second app knows
    // just what was stored.
    await expect.poll(() => home.query('SELECT id FROM workflow_step_edges')).toHaveLength(4)
    await app.kill()

    const again = await (await start({ home, addresses: vendors.addresses })).window()
    await again.show('workflows')
    await again.page.getByText('daily 07:45').click()
    // One more than the four stored rows, since the canvas also draws a line that has no row in
    // `workflow_step_edges`.
    await expect.poll(() => again.page.locator('.react-flow__edge').count()).toBe(5)
    // The browser may not have stored yet that this step was saved.
    await node(again, 'Action 3').click()
    await again.click('workflows.btn-4')
    await node(again, 'Action 4').click()
    await again.page.getByText('Join Mode (2 incoming branches)').waitFor()
    // A decision takes one of its branches, so the step where they meet has to go on after any of
    // them.
    await again.page.locator('[data-tvk-control="workflows.join-mode.any"][aria-pressed="true"]').waitFor()
    await node(again, 'Action 4').click()

    await again.click('workflows.run-now')
    await node(again, 'Action 4').click()
    await again.click('workflows.close-settings')
    await expect.poll(() => again.control('workflows.run-now').isDisabled()).toBe(true)
    // An answer that is no branch is refused with the list of valid ones, and the run keeps
    // waiting. The second answer, "no", is accepted for the branch "No". One is sent with the
    // button and the other with Enter, so both ways are tried.
    await again.type('workflows.override-branch-2', 'Perhaps')
    await again.click('workflows.override')
    await again.page.getByText('Choose one of these: Yes, No.').first().waitFor()
    await again.type('workflows.override-branch', 'no')
    await again.page.keyboard.press('Enter')
    // One step is approved in its node, and one in the panel.
    await node(again, 'Action 3').getByText('Approve').click()
    await again.click('workflows.run-approve')
    await again.page.getByText('Completed.').waitFor()
    const done = home.query(
      "SELECT workflow_step_order AS step FROM tasks WHERE status = 'done' ORDER BY step",
    )
    // The answer "no" led to Action 3 and from there to Action 4. Step 2 has no finished task,
    // although the vendor's reply to this question is "Yes": what the user answers decides.
    expect(done.map(({ step }) => step)).toEqual([1, 3, 4])
  },
)

/** Stores a workflow with a number of steps, one after the other. */
const store = (main: AppWindow, name: string, agent: string, count: number) =>
  main.page.evaluate(
    async ([name, agentName, count]) => {
      const { agents, workflows } = window.tavik
      const agent = (await agents.list('ws-default')).find(each => each.name === agentName)
      const workflow = await workflows.create({ name })
      const workflowId = workflow?.id ?? ''
      const basis = { workflowId, agentId: agent?.id ?? '', instructionTemplate: 'Count' }
      // Holds the id of the step before. It is empty in the first pass, so nothing leads to step
      // 1, and 8 steps get 7 connections.
      let last = ''
      for (let stepOrder = 1; stepOrder <= count; stepOrder++) {
        const step = await workflows.addStep({
          ...basis,
          outputType: 'Text',
          name: `Count ${stepOrder}`,
          stepOrder,
        })
        if (last && step) await workflows.addEdge({ fromStepId: last, toStepId: step.id })
        last = step?.id ?? ''
      }
      return workflowId
    },
    [name, agent, count] as const,
  )

story('runs that report disturb neither what the user does nor another workflow', async ({ app }) => {
  await hire(await app.window(), { Juno: 'supervised', Otto: 'autonomous' })
  const main = await app.window()
  const { page } = main
  // Otto's eight steps run without asking, so they report often while the user works. Juno's
  // single step pauses, which gives the other workflow something to ask for later.
  const watched = await store(main, 'Watched', 'Otto', 8)
  const other = await store(main, 'Other', 'Juno', 1)
  await main.show('workflows')
  await main.click(`workflows.selected.${watched}`)
  await main.control('workflows.toggle-on-notif-toggle').check()
  await node(main, 'Count 2').click()

  // Not awaited here on purpose: ten runs of eight steps have to report while the user types and
  // drags. Their answers are checked after the drag.
  const runs = page.evaluate(
    id => Promise.all(Array.from({ length: 10 }, () => window.tavik.workflows.run(id))),
    watched,
  )
  const text = 'Count the lamps in the hall, and those on the stairs'
  await main.type('workflows.what-should-this-agent-do', '')
  // Typed key by key, 52 characters at 15 ms each, so that reports arrive between the keys. Were
  // the field filled anew by one of them, letters would be lost, and the comparison with `text`
  // further down would fail.
  await page.keyboard.type(text, { delay: 15 })
  const place = async () => {
    const { x = 0, y = 0 } = (await node(main, 'Count 3').boundingBox()) ?? {}
    return { x, y }
  }
  const { x, y } = await place()
  // Takes hold of the node near its upper left corner. The same offset is kept in the moves below,
  // so the node should follow the pointer by as much as `by` grows.
  await page.mouse.move(x + 20, y + 5)
  await page.mouse.down()
  const places: number[] = []
  for (let by = 0; by <= 120; by += 4) {
    await page.mouse.move(x + 20 + by, y + 5)
    places.push((await place()).x)
  }
  await page.mouse.up()
  // The node's place was read after each of the 31 moves. If a report had put it back even once, a
  // smaller number would follow a larger one, and the sorted copy would differ. Equal neighbours
  // are allowed.
  expect(places).toEqual(places.toSorted((a, b) => a - b))
  const left = await place()
  // The pointer went 120 pixels to the right. A little less is enough for the node, so the check
  // doesn't depend on the exact pixel at which the drag began.
  expect(left.x).toBeGreaterThan(x + 100)
  expect((await runs).every(run => run.ok)).toBe(true)
  const ended = () => app.home.query("SELECT id FROM workflow_runs WHERE status = 'completed'").length
  await expect.poll(ended, { timeout: 30_000 }).toBe(10)
  expect(await main.read('workflows.what-should-this-agent-do')).toBe(text)
  // Neither the unsaved text nor the new place may have changed after the last of the ten runs has
  // ended.
  expect(await place()).toEqual(left)

  await node(main, 'Count 2').click()
  await page.evaluate(id => window.tavik.workflows.run(id), other)
  const told = () => app.person.notices.filter(({ kind }) => kind === 'notification.show')
  // The notice tells that the other workflow is waiting by now. Only after that does it mean
  // something that the open workflow shows no button for approving. A click on the notice then
  // leads to the step that waits.
  await expect.poll(() => told().length).toBe(1)
  expect(await main.control('workflows.run-approve').count()).toBe(0)
  app.person.act('notification.click')
  await main.click('workflows.run-approve')
  await page.getByText('Completed.').waitFor()
})

story('a second press answers no other run that waits at the same step', async ({ app }) => {
  await hire(await app.window(), { Juno: 'supervised' })
  const main = await app.window()
  const { page } = main
  const id = await draw(main, 'Mails', [{ name: 'Mail', agent: 'Juno' }])
  // Four runs pause at the same step, so behind each approved one stands another that a hasty
  // second press could hit.
  for (let runs = 0; runs < 4; runs++) await run(main, id)
  await main.show('workflows')
  await main.click(`workflows.selected.${id}`)
  const waiting = () =>
    app.home.query("SELECT count(*) AS steps FROM tasks WHERE status = 'paused_approval'")[0]?.steps
  await expect.poll(waiting).toBe(4)

  const inNode = node(main, 'Mail').getByText('Approve')
  const inPanel = page.getByRole('region', { name: 'Waiting for you' }).getByText('Approve').first()
  // The number is how many runs still wait after one approval: 4 becomes 3 with the button in the
  // node, and 3 becomes 2 with the one in the panel.
  for (const [button, left] of [
    [inNode, 3],
    [inPanel, 2],
  ] as const) {
    await button.click()
    await expect.poll(waiting).toBe(left)
    // The mouse stays where the click left it, and presses again at once and then 400 ms later. By
    // then the button may already belong to the next run.
    for (const pause of [0, 400]) {
      await page.waitForTimeout(pause)
      await page.mouse.down()
      await page.mouse.up()
    }
    // The count is already right before this pause, so without it the check would pass before a
    // wrong approval could reach the database.
    await page.waitForTimeout(300)
    expect(waiting()).toBe(left)
  }
})

story('a click answers no step that has taken the place of the one that was being read', async ({ app }) => {
  await hire(await app.window(), { Juno: 'supervised' })
  const main = await app.window()
  const { page } = main
  vendors.ollama.always('Done.')
  const id = await draw(main, 'Bills', [{ name: 'Pay', agent: 'Juno' }])
  const runs = [await run(main, id), await run(main, id), await run(main, id)]
  await main.show('workflows')
  await main.click(`workflows.selected.${id}`)
  const buttons = page.getByRole('region', { name: 'Waiting for you' }).getByText('Approve')
  await expect.poll(() => buttons.count()).toBe(3)
  // The pointer rests on the button of the second run. Once the first run is cancelled, the third
  // run's button moves up beneath it, though the mouse has not moved.
  await buttons.nth(1).hover()
  // The run above it is ended elsewhere, so all moves up.
  await page.evaluate(run => window.tavik.workflows.cancelRun(run), runs[0] ?? '')
  await expect.poll(() => buttons.count()).toBe(2)
  const paid = () =>
    app.home.query("SELECT id FROM workflow_runs WHERE status = 'completed' AND id = ?", runs[2] ?? '')
  // `count` is also the number of completed runs to expect. The first click on the button that
  // moved up answers nothing, even 3.1 seconds later. The second click, after another such pause,
  // approves the third run.
  for (const count of [0, 1]) {
    await page.waitForTimeout(3100)
    await page.mouse.down()
    await page.mouse.up()
    // Gives an approval time to finish the run, so that 0 in the first pass means that the click
    // was ignored and not that the run was still going.
    await page.waitForTimeout(1000)
    expect(paid()).toHaveLength(count)
  }
})

story(
  'steps are approved one after another without moving the pointer, each once it has been read',
  async ({ app }) => {
    await hire(await app.window(), { Juno: 'supervised' })
    const main = await app.window()
    const { page } = main
    vendors.ollama.always('Done.')
    const drafts = ['Mail Ann', 'Mail Bob', 'Mail Eve', 'Mail Ian'].map(name => ({ name, agent: 'Juno' }))
    // No connections are given. The steps of such a workflow run one after another in their order,
    // so Mail Ann is first and Mail Ian last.
    const workflow = await draw(main, 'Letters', drafts)
    const id = await run(main, workflow)
    await main.show('workflows')
    await main.click(`workflows.selected.${workflow}`)
    const approved = () =>
      app.home.query("SELECT id FROM tasks WHERE status = 'done' AND workflow_run_id = ?", id)
    const button = page.getByRole('region', { name: 'Waiting for you' }).getByText('Approve')
    // The pointer is placed once and never moved again. Each later button has to appear at the
    // same spot, or the clicks below would miss it.
    await button.hover()
    for (const [index, { name }] of drafts.entries()) {
      await page.getByRole('region', { name: 'Waiting for you' }).getByText(name).waitFor()
      // A click that comes at once was meant for the step before.
      if (index > 0) await page.mouse.down().then(() => page.mouse.up())
      await page.waitForTimeout(3100)
      // Still the number from before this step: with `index` 2, Ann and Bob are approved, and the
      // early click has not approved Eve. The click that follows the pause then makes it 3.
      expect(approved()).toHaveLength(index)
      await page.mouse.down()
      await page.mouse.up()
      await expect.poll(approved).toHaveLength(index + 1)
    }
  },
)

story(
  'what was corrected while it waits is what gets approved, after a crash too',
  async ({ home, start }) => {
    const app = await start({ home, addresses: vendors.addresses })
    await hire(await app.window(), { Juno: 'supervised' })
    const main = await app.window()
    const id = await store(main, 'Order', 'Juno', 1)
    await main.page.evaluate(workflowId => window.tavik.workflows.run(workflowId), id)
    await main.show('workflows')
    await main.click(`workflows.selected.${id}`)
    // A waiting node can hold an Approve button too, so the click goes to the word "Action" and
    // opens the panel without answering the step.
    await node(main, 'Count 1').getByText('Action').click()
    await main.type('workflows.what-should-this-agent-do', 'Order 10 rolls')
    // With unsaved changes the approval is refused and the panel says why. Otherwise the step
    // would run with a text other than the one on the screen.
    await main.click('workflows.run-approve')
    await main.page.getByText('This step has changes that aren’t saved.').first().waitFor()
    await main.click('workflows.btn-4')
    await main.control('workflows.run-approve').waitFor()
    await main.page.getByRole('region', { name: 'Waiting for you' }).getByText('Order 10 rolls').waitFor()
    await app.kill()

    const again = await (await start({ home, addresses: vendors.addresses })).window()
    await again.show('approvals')
    await again.page.getByRole('button', { name: /: Order 10 rolls$/ }).waitFor()
    await again.page.getByRole('button', { name: 'Approve' }).click()
    // Exactly one task, and it is done: the correction changed the waiting task and did not add a
    // second one beside it.
    await expect.poll(() => home.query('SELECT status FROM tasks')).toEqual([{ status: 'done' }])
    const asked = vendors.ollama.asked.map(({ body }) => body?.messages?.at(-1).content)
    // The database alone wouldn't show which text was used. The vendor must have been asked with
    // the corrected text, not with "Count", which `store` had put there.
    expect(asked).toContain('Order 10 rolls')
  },
)

story('what followed a deleted step still waits for the approval before it', async ({ app }) => {
  await hire(await app.window(), { Juno: 'supervised', Otto: 'autonomous' })
  const main = await app.window()
  const steps = [
    { name: 'Check', agent: 'Juno' },
    ...['Translate', 'Send', 'File'].map(name => ({ name, agent: 'Otto' })),
  ]
  const workflow = await draw(main, 'Offer', steps, 'Check > Translate', 'Translate > Send', 'Send > File')
  await main.show('workflows')
  await main.click(`workflows.selected.${workflow}`)
  // The run starts before the deletion and pauses at Check, so the step is taken out of a run that
  // is already on its way.
  const id = await run(main, workflow)
  await node(main, 'Translate').click()
  await main.click('workflows.delete')
  await main.click('workflows.delete.confirm')
  await node(main, 'Translate').waitFor({ state: 'detached' })
  await main.click('workflows.run-approve')
  const done = () =>
    app.home.query("SELECT text FROM tasks WHERE workflow_run_id = ? AND status = 'done' ORDER BY rowid", id)
  await expect.poll(done).toHaveLength(3)
  // `draw` uses a step's name as its instruction, and that stands in the last line of the task's
  // text. Sorting by `rowid` gives the order in which the tasks were stored: Send follows Check
  // directly, now that Translate is gone.
  expect(done().map(({ text }) => String(text).split('\n').at(-1))).toEqual(['Check', 'Send', 'File'])
})

story(
  'a step’s panel changes the connection that it opened with, however often it is saved',
  async ({ app }) => {
    const first = await app.window()
    await hire(first, { Juno: 'supervised' })
    const main = await app.window()
    const names = ['Check quote', 'File copy', 'Send quote', 'Archive']
    const steps = names.map(name => ({ name, agent: 'Juno' }))
    // Two connections leave the same step, but the panel's list shows one target. Saving must
    // replace that one and leave the other alone.
    const ways = ['Check quote > File copy', 'Check quote > Send quote']
    const workflow = await draw(main, 'Quotes', steps, ...ways)
    await main.show('workflows')
    await main.click(`workflows.selected.${workflow}`)
    await node(main, 'Check quote').click()
    const next = main.control('workflows.sel-2')
    const shown = () => next.locator('option:checked').textContent()
    const save = async () => {
      await main.click('workflows.btn-4')
      await main.page.getByText('Saving…').waitFor({ state: 'detached' })
    }
    const drawn = () =>
      main.page.evaluate(async id => {
        const [all, edges] = await Promise.all([
          window.tavik.workflows.listSteps(id),
          window.tavik.workflows.listEdges(id),
        ])
        return edges.map(({ toStepId }) => all.find(step => step.id === toStepId)?.name).toSorted()
      }, workflow)
    // The panel stays open between the saves. The first pass turns File copy into Archive, the
    // second turns it back, and Send quote stays each time. A panel that still looked for the
    // connection of its first opening would add another one in the second pass.
    for (const name of ['Archive', 'File copy', 'Archive']) {
      await next.selectOption(name)
      await save()
      expect([await shown(), await drawn()]).toEqual([name, [name, 'Send quote'].toSorted()])
    }
    await main.click('workflows.target-mode.none')
    // Saved twice with no target chosen, after which neither Archive nor Send quote is connected
    // any more.
    for (let times = 0; times < 2; times++) await save()
    expect(await drawn()).toEqual([])
    await main.click('workflows.target-mode.step')
    await next.selectOption('Archive')
    // The step is left without saving and opened again. The choice of Archive must have been kept,
    // since the next save stores it.
    await node(main, 'Archive').click()
    await node(main, 'Check quote').click()
    await save()
    expect(await drawn()).toEqual(['Archive'])
    await next.selectOption('Send quote')
    await save()
    expect(await drawn()).toEqual(['Send quote'])
  },
)

/** The connections of a workflow, such as "Check > Send: Yes". */
const drawnIn = (main: AppWindow, workflow: string) =>
  main.page.evaluate(async id => {
    const { listEdges, listSteps } = window.tavik.workflows
    const [steps, edges] = await Promise.all([listSteps(id), listEdges(id)])
    // A branch that leads nowhere has no target step, so its name comes out as the word
    // "undefined", as in "Ask > undefined: No". A connection without a label gets no colon.
    const nameOf = (id: string | null) => steps.find(step => step.id === id)?.name
    return edges.map(({ fromStepId, toStepId, branchLabel }) =>
      [`${nameOf(fromStepId)} > ${nameOf(toStepId)}`, branchLabel].filter(Boolean).join(': '),
    )
  }, workflow)

story('what is drawn is what runs, and what isn’t connected doesn’t', async ({ app }) => {
  await hire(await app.window(), { Otto: 'autonomous' })
  const main = await app.window()
  const { page } = main
  const names = ['Look', 'Post', 'Stamp', 'Notice', 'Log']
  const [look, ...below] = names.map(name => ({ name, agent: 'Otto' }))
  const ask = { name: 'Ask', agent: 'Otto', nodeType: 'decision' } as const
  // Ask is put in second place, which gives the order Look 1, Ask 2, Post 3, Stamp 4, Notice 5,
  // Log 6. No connections are stored yet, so the steps follow one another just by that order.
  const shop = await draw(
    main,
    'Shop',
    [look, ask, ...below].flatMap(step => step ?? []),
  )
  await main.show('workflows')
  await main.click(`workflows.selected.${shop}`)
  // Draws a line as a person does, from the lower-level handle of one node to that of another.
  // `hover` moves the pointer, so the second one is the drag itself.
  const connect = async (from: string, to: string) => {
    await node(main, from).locator('.react-flow__handle.source').hover()
    await page.mouse.down()
    await node(main, to).locator('.react-flow__handle.target').hover()
    await page.mouse.up()
  }
  // Works by keyboard: Enter selects the focused line, and Delete removes it.
  const cut = async (way: string) => {
    await page.locator(`.react-flow__edge[aria-label="From ${way}"]`).focus()
    for (const key of ['Enter', 'Delete']) await page.keyboard.press(key)
  }
  vendors.ollama.always(({ body }) => (JSON.stringify(body).includes('Yes | No') ? 'Yes' : 'Said.'))
  const drawn = expect.poll(async () => (await drawnIn(main, shop)).toSorted().join(', '))

  // Whoever saves the question saves the answers that stand below it.
  await node(main, 'Ask').click()
  await main.type('workflows.what-should-this-agent-decide', 'Is it ready?')
  await main.click('workflows.btn-5')
  // Saving the decision has also written down the order as connections. Yes leads to the next
  // step, Post, and No has no target yet.
  await drawn.toBe(
    'Ask > Post: Yes, Ask > undefined: No, Look > Ask, Notice > Log, Post > Stamp, Stamp > Notice',
  )
  await connect('Ask', 'Notice')
  await main.type('workflows.e-g-yes-no-approve', 'No')
  await main.click('workflows.connect')
  // The drawn line fills the open No branch. Stamp > Notice is gone as well, so the way after Yes
  // no longer runs on into the steps after No.
  await drawn.toBe('Ask > Notice: No, Ask > Post: Yes, Look > Ask, Notice > Log, Post > Stamp')

  // Between two lines, the page is loaded anew.
  await page.reload()
  await signIn(main)
  await main.show('workflows')
  await main.click(`workflows.selected.${shop}`)
  await connect('Post', 'Log')
  const whole = 'Ask > Notice: No, Ask > Post: Yes, Look > Ask, Post > Log, Post > Stamp'
  await drawn.toBe(whole)
  await cut('Post to Stamp')
  await drawn.toBe(whole.replace(', Post > Stamp', ''))
  await node(main, 'Stamp').getByText('Not connected').waitFor()
  const id = await run(main, shop)
  await page.getByText('Completed.').waitFor()
  const begun = app.home.query('SELECT workflow_step_order AS step FROM tasks WHERE workflow_run_id = ?', id)
  // The reply is Yes, so the run goes Look, Ask, Post, Log. The query takes tasks of any status,
  // which shows that Stamp (4) and Notice (5) were not even begun.
  expect(begun.map(({ step }) => step)).toEqual([1, 2, 3, 6])

  await node(main, 'Look').click()
  expect(await main.control('workflows.sel-2').locator('option:checked').textContent()).toBe('Ask')
  for (const control of ['workflows.target-mode.none', 'workflows.btn-4']) await main.click(control)
  await node(main, 'Ask').getByText('Not connected').waitFor()
  await page.locator('.react-flow__node-trigger .react-flow__handle.source').hover()
  await page.mouse.down()
  await node(main, 'Ask').locator('.react-flow__handle.target').hover()
  await page.mouse.up()
  await node(main, 'Ask').getByText('Starts at once').waitFor()
})

story('Kaelo saves nothing that the user has only begun in a step', async ({ app }) => {
  await hire(await app.window(), { Juno: 'supervised' })
  const main = await app.window()
  const steps = ['Check', 'Send'].map(name => ({ name, agent: 'Juno' }))
  const workflow = await draw(main, 'Letters', steps, 'Check > Send')
  await main.show('workflows')
  await main.click(`workflows.selected.${workflow}`)
  const stored = () =>
    main.page.evaluate(async id => {
      const { listEdges, listSteps } = window.tavik.workflows
      const [all, edges] = await Promise.all([listSteps(id), listEdges(id)])
      return [all.map(({ name, instructionTemplate }) => `${name}: ${instructionTemplate}`), edges.length]
    }, workflow)
  const rewrite = (name: string) =>
    main.page.evaluate(
      async ([id, wanted]) => {
        // Looks the step up by its stored name, so "Check" is still found while the user has typed
        // "Che" in its panel without saving.
        const step = (await window.tavik.workflows.listSteps(id)).find(each => each.name === wanted)
        const run = await window.__tvkPlayer.run({
          id: 'workflow.updateStep',
          steps: [
            { controlId: `canvas.node.${step?.id}`, input: { select: true } },
            { controlId: 'workflows.what-should-this-agent-do', input: 'Be brief' },
            { controlId: 'workflows.btn-4' },
          ],
        })
        return [run.status, run.steps.at(-1)?.note]
      },
      [workflow, name] as const,
    )
  await node(main, 'Check').click()
  await main.click('workflows.target-mode.none')
  await main.type('workflows.e-g-route-email-summarise-report', 'Che')
  // The user has an unsaved name and an unsaved target here. Saving the panel for someone else
  // would store those too, so the flow fails with a reason, and the stored steps and the
  // connection stay as they were.
  expect(await rewrite('Check')).toEqual([
    'failed',
    expect.stringContaining('The user is changing that step'),
  ])
  expect(await stored()).toEqual([['Check: Check', 'Send: Send'], 1])
  expect(await rewrite('Send')).toEqual(['completed', undefined])
  expect(await stored()).toEqual([['Check: Check', 'Send: Be brief'], 1])
  await node(main, 'Check').click()
  await main.click('workflows.undo')
  expect(await main.read('workflows.e-g-route-email-summarise-report')).toBe('Check')
  expect(await rewrite('Check')).toEqual(['completed', undefined])
  // The undo dropped the user's changes, so the flow could save its text. The count of 1 shows
  // that the choice of no target was dropped too.
  expect(await stored()).toEqual([['Check: Be brief', 'Send: Be brief'], 1])
})

story('a branch that is drawn while a decision’s panel has unsaved changes stays', async ({ app }) => {
  await hire(await app.window(), { Otto: 'autonomous' })
  const main = await app.window()
  const sort = { name: 'Sort', agent: 'Otto', nodeType: 'decision' } as const
  const others = ['Answer', 'File', 'Ask'].map(name => ({ name, agent: 'Otto' }))
  const workflow = await draw(main, 'Mail', [sort, ...others], 'Sort > Answer: Yes', 'Sort > File: No')
  await main.show('workflows')
  await main.click(`workflows.selected.${workflow}`)
  await node(main, 'Sort').click()
  // Changes the Yes branch from Answer to File and leaves it unsaved, so the panel now holds a
  // list of branches that is older than the line drawn next.
  await main.page.locator('select[data-tvk-control="workflows.upd-branch"]').first().selectOption('File')
  const idOf = async (name: string) => (await node(main, name).getAttribute('data-id')) ?? ''
  const [from, file, ask] = [await idOf('Sort'), await idOf('File'), await idOf('Ask')]
  await main.invoke(`canvas.node.${from}`, { connectTo: ask })
  await main.type('workflows.e-g-yes-no-approve', 'Perhaps')
  await main.click('workflows.connect')
  const drawn = () =>
    main.page.evaluate(async id => {
      const edges = await window.tavik.workflows.listEdges(id)
      return Object.fromEntries(edges.map(edge => [edge.branchLabel, edge.toStepId]))
    }, workflow)
  await expect.poll(drawn).toMatchObject({ Perhaps: ask })
  await main.click('workflows.btn-5')
  // Saving brings in the panel's own change, Yes to File, and keeps Perhaps, which was stored
  // after the panel had been opened.
  await expect.poll(drawn).toEqual({ Yes: file, No: file, Perhaps: ask })
})

story('whoever deletes a workflow reads which other one starts it', async ({ app }) => {
  await hire(await app.window(), { Otto: 'autonomous' })
  const main = await app.window()
  const old = await draw(main, 'Invoices', [{ name: 'List', agent: 'Otto' }])
  const first = await draw(main, 'Weekly report', [{ name: 'Sum up', agent: 'Otto' }])
  await main.page.evaluate(
    async ([id, toWorkflowId]) => {
      // The connection leads to a whole workflow instead of a step: when Sum up is done, Weekly
      // report starts Invoices.
      const [step] = await window.tavik.workflows.listSteps(id)
      await window.tavik.workflows.addEdge({ fromStepId: step?.id ?? '', toWorkflowId })
    },
    [first, old] as const,
  )
  await main.show('workflows')
  // The number says how often the warning must appear: once for Invoices, which is started by the
  // other, and not at all for Weekly report.
  for (const [id, names] of [
    [old, 1],
    [first, 0],
  ] as const) {
    await main.click(`workflows.selected.${id}`)
    await main.click('workflows.delete-3')
    // `count` doesn't wait, so the question has to be on the screen first. Otherwise 0 could just
    // mean that it was not there yet.
    await main.control('workflows.delete-3.cancel').waitFor()
    const said = 'It is started by “Weekly report”: choose there what is to start instead.'
    expect(await main.page.getByText(said).count()).toBe(names)
    await main.click('workflows.delete-3.cancel')
  }
})

story('a saved draft shows its runs, except beside a trigger that isn’t saved yet', async ({ app }) => {
  await hire(await app.window(), { Otto: 'autonomous' })
  const main = await app.window()
  const { page } = main
  await page.evaluate(async () => {
    const { workflows } = window.tavik
    for (const name of ['Replies', 'Reports']) {
      const workflowId = (await workflows.create({ name, status: 'draft' }))?.id ?? ''
      const basis = { agentId: '', instructionTemplate: 'Answer', outputType: 'Text' } as const
      await workflows.addStep({ ...basis, workflowId, name: 'Answer', stepOrder: 1 })
    }
  })
  await main.show('workflows')
  for (const [name, isSaved] of [
    ['Replies', false],
    ['Reports', true],
  ] as const) {
    await page.getByText(name).first().click()
    await page.locator('.react-flow__node').first().click()
    await page.getByText('Scheduled — run on a timer').click()
    if (isSaved) {
      await main.click('workflows.btn')
      await page.getByText('Saved', { exact: true }).waitFor()
    }
    await main.click('workflows.save-workflow')
    await page.getByText('not yet active').waitFor({ state: 'detached' })
    // With a saved trigger the view goes on to the runs and offers "Run now". With an unsaved one
    // the trigger's panel stays open, so that the schedule just chosen isn't lost from sight.
    await page.getByText(isSaved ? 'Run now' : 'Schedule Mode').waitFor({ timeout: 10_000 })
  }
})
