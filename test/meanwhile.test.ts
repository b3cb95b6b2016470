import { expect } from 'vitest'
import type { DispatchOutcome } from '../src/main/chief/capabilities/index.ts'
import { context } from './chief.ts'
import { hire } from './hire.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import { draw } from './workflow.ts'

const vendors = await startVendors()
const story = storyWith(() => ({ addresses: vendors.addresses, fromSources: true }))
vendors.ollama.always({ until: new Promise<void>(() => {}) })

story('while the chief is at work, its user can open anything and press anything', async ({ app }) => {
  await hire(await app.window(), { Juno: 'autonomous', Ada: 'autonomous' })
  const main = await app.window()
  const { page } = main
  // At its own pace, which leaves the user the time for it.
  await page.evaluate(() => window.__tvkPlayer.setReducedMotion(false))
  const { query } = app.home
  const act = (id: string, params: object) =>
    app.call('capabilities', 'dispatchDescriptor', id, params, context) as Promise<DispatchOutcome>
  const hasOpened = (id: string) =>
    page.locator(`[data-tvk-control="workflows.selected.${id}"][aria-current]`).waitFor()
  const request = 'app.dispatch-a-task-to-your-agents-shi'
  const elsewhere = { status: 'failed', reason: expect.stringContaining('opened something else') }
  const once = { status: 'done', evidence: expect.stringContaining('The user has done that themselves') }

  const step = (name: string) => ({ name, agent: 'Juno' })
  const weekly = await draw(main, 'Weekly', [step('Count')])
  const yearly = await draw(main, 'Yearly', [step('Order lamps'), step('Pay')])
  const runs = () => query('SELECT workflow_id AS id FROM workflow_runs')
  await main.show('workflows')
  const running = act('workflow.runNow', { workflow: 'Weekly' })
  await hasOpened(weekly)
  await main.click(`workflows.selected.${yearly}`)
  expect(await running).toMatchObject(elsewhere)
  expect(runs()).toEqual([])

  const reading = act('workflow.read', { workflow: 'Weekly' })
  await hasOpened(weekly)
  await main.click(`workflows.selected.${yearly}`)
  expect(JSON.stringify(await reading)).not.toContain('Order lamps')

  const writing = act('workflow.updateStep', { workflow: 'Yearly', stepId: 'Pay', instruction: 'Pay Vale' })
  await page.locator('textarea', { hasText: 'Pay Vale' }).waitFor()
  await page.locator('.react-flow__node', { hasText: 'Order lamps' }).click()
  expect(await writing).toMatchObject(elsewhere)
  expect(query("SELECT id FROM workflow_steps WHERE instruction_template = 'Pay Vale'")).toEqual([])

  const runningOnce = act('workflow.runNow', { workflow: 'Weekly' })
  await hasOpened(weekly)
  await main.click('workflows.run-now')
  expect(await runningOnce).toMatchObject(once)
  expect(runs()).toEqual([{ id: weekly }])

  for (const [text, press] of [
    // The second press has nothing to send any more.
    ['Write a poem', () => main.click('app.play-click-2').then(() => main.click('app.play-click-2'))],
    ['Write a song', () => main.control(request).press('Enter')],
  ] as const) {
    const giving = act('task.dispatch', { agent: 'Juno', request: text })
    await page.locator('textarea', { hasText: text }).waitFor()
    await press()
    expect(await giving).toMatchObject(once)
  }
  const given = () => query("SELECT text, status FROM tasks WHERE text LIKE 'Write%' ORDER BY text")
  const both = ['Write a poem', 'Write a song'].map(text => ({ text, status: 'running' }))
  await expect.poll(given).toEqual(both)

  const changing = act('task.dispatch', { agent: 'Juno', request: 'Draw a cat' })
  await page.locator('textarea', { hasText: 'Draw a cat' }).waitFor()
  await main.control(request).fill('Pay Bob')
  await main.control(request).press('Enter')
  // A busy computer can come to Kaelo’s next step before the user has pressed Enter.
  const reason = expect.stringMatching(/changed that|is writing/)
  expect(await changing).toMatchObject({ status: 'failed', reason })
  const changed = () => query("SELECT text FROM tasks WHERE text IN ('Draw a cat', 'Pay Bob')")
  await expect.poll(changed).toEqual([{ text: 'Pay Bob' }])

  const givingOn = act('task.dispatch', { agent: 'Ada', request: 'Thank Vale' })
  await page.locator('textarea', { hasText: 'Thank Vale' }).waitFor()
  await main.show('memory')
  await main.show('telemetry')
  expect(await givingOn).toMatchObject({ status: 'done' })
  const vales = () => query("SELECT agent_name AS agent FROM tasks WHERE text = 'Thank Vale'")
  await expect.poll(vales).toEqual([{ agent: 'Ada' }])

  const unwanted = act('task.dispatch', { agent: 'Ada', request: 'Thank Orrin' })
  await page.locator('textarea', { hasText: 'Thank Orrin' }).click()
  await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.press('Delete')
  expect(await unwanted).toMatchObject(elsewhere)
  expect(query("SELECT id FROM tasks WHERE text = 'Thank Orrin'")).toEqual([])

  await main.type(request, 'Buy milk')
  await page.keyboard.press('Tab')
  const replaced = act('task.dispatch', { agent: 'Ada', request: 'Thank Otto' })
  await page.locator('textarea', { hasText: 'Thank Otto' }).click()
  await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.type('Call Bob')
  expect(await replaced).toMatchObject({ status: 'failed' })
  expect(await main.control(request).inputValue()).toBe('Call Bob')
  await main.control(request).fill('')

  const hiring = act('agent.create', { name: 'Eva', role: 'Buyer', department: 'Marketing' })
  await expect.poll(() => main.control('wizard.agent.name').inputValue()).toBe('Eva')
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Edit' }).first().click()
  expect(await hiring).toMatchObject(elsewhere)
  expect(query("SELECT name FROM agents WHERE name IN ('Ada', 'Eva', 'Juno')")).toHaveLength(2)
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')

  const founding = act('project.create', { name: 'Lamps' })
  const name = main.control('projectSwitcher.project-name')
  await expect.poll(() => name.inputValue()).toBe('Lamps')
  await name.press('Enter')
  expect(await founding).toMatchObject(once)
  expect(query('SELECT name FROM projects')).toEqual([{ name: 'Lamps' }])

  const cancelling = act('task.cancel', { task: 'Write a poem' })
  await page.getByRole('dialog', { name: 'Task' }).waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Write a song' }).first().click()
  expect(await cancelling).toMatchObject(elsewhere)
  expect(given()).toEqual(both)

  // What is refused to the user isn't told as begun either.
  await page.evaluate(async () => {
    for (const { id } of await window.tavik.providers.list()) await window.tavik.providers.remove(id)
  })
  const refused = act('task.dispatch', { agent: 'Juno', request: 'Draw a dog' })
  await page.locator('textarea', { hasText: 'Draw a dog' }).waitFor()
  await main.click('app.play-click-2')
  expect(await refused).toMatchObject({
    status: 'failed',
    reason: expect.stringContaining('No model provider'),
  })
})
