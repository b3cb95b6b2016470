import { expect } from 'vitest'
import { listDescriptors } from '../src/main/chief/capabilities/catalogue/index.ts'
import { act, meetKaelo } from './chief.ts'
import { hire } from './hire.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'

const vendors = await startVendors()
const story = storyWith(() => ({ addresses: vendors.addresses, fromSources: true }))

vendors.ollama.always(({ body }) =>
  JSON.stringify(body.messages.at(-1)).includes('Is it ready') ? 'Yes' : 'Three dozen lamps.',
)

story('the chief does with workflows all that it says it can', async ({ app }) => {
  await hire(await app.window(), { Juno: 'supervised' })
  const main = await app.window()
  await meetKaelo(main)
  const { page } = main
  await page.evaluate(() => window.__tvkPlayer.setReducedMotion(true))
  const { query } = app.home
  const rows = listDescriptors().filter(({ id }) => id.startsWith('workflow.'))
  const done = new Set<string>()
  const perform = async (id: string, params = {}) => {
    done.add(id)
    const needsOne = rows.find(row => row.id === id)?.params.some(({ name }) => name === 'workflow')
    await act(app, id, { ...(needsOne && { workflow: 'Offer' }), ...params })
  }
  const stored = (id: string) => query('SELECT * FROM workflows WHERE name = ?', id)[0]
  const step = (name: string) => query('SELECT * FROM workflow_steps WHERE name = ?', name)[0]
  const ways = () =>
    query('SELECT branch_label FROM workflow_step_edges WHERE branch_label || to_step_id IS NOT NULL').map(
      way => way.branch_label,
    )
  const runs = (status: string) => query('SELECT id FROM workflow_runs WHERE status = ?', status).length

  await perform('workflow.createBlank')
  await main.type('workflows.workflow-name', 'Offers')
  await page.keyboard.press('Enter')
  await main.waitForControl('workflows.action')
  await perform('workflow.update', { workflow: 'Offers', name: 'Offer' })
  expect(stored('Offer')).toBeDefined()

  await perform('workflow.addStep')
  await perform('workflow.addStep')
  await main.click('workflows.decision')
  await page.getByText('Decision 3').waitFor()
  await perform('workflow.updateStep', { stepId: 'Action 1', instruction: 'Count the lamps' })
  expect(step('Action 1')?.instruction_template).toBe('Count the lamps')
  await perform('workflow.moveNode', { stepId: 'Action 1', x: 40, y: 400 })
  expect(step('Action 1')).toMatchObject({ canvas_x: 40, canvas_y: 400 })
  for (const [toStep, label] of [
    ['Action 1', 'Yes'],
    ['Action 2', 'No'],
  ]) {
    await perform('workflow.connectSteps', { fromStep: 'Decision 3', toStep, label })
  }
  expect(ways()).toEqual(['Yes', 'No'])
  await perform('workflow.disconnectSteps', { fromStep: 'Decision 3', toStep: 'Action 2' })
  expect(ways()).toEqual(['Yes'])
  await perform('workflow.connectSteps', { fromStep: 'Trigger', toStep: 'Decision 3' })
  await perform('workflow.selectNode', { stepId: 'Decision 3' })
  await main.type('workflows.what-should-this-agent-decide', 'Is it ready?')
  await main.click('workflows.btn-5')
  await perform('workflow.updateEdge', { stepId: 'Decision 3' })
  // After the user has written something, the open chat covers the foot of the view.
  await main.type('chief.input', 'Delete the second step')
  await perform('workflow.deleteStep', { stepId: 'Action 2' })
  await main.picture('left-to-user', { width: 1440, height: 900 })
  await main.picture('left-to-user-small', { width: 960, height: 600 })
  await main.click('workflows.delete')
  await expect.poll(() => step('Action 2')).toBeUndefined()

  await perform('workflow.schedule', { mode: 'weekly', day: 'Fri', time: '8:30' })
  expect(stored('Offer')?.schedule_cron).toBe('weekly 5 08:30')
  await perform('workflow.setExternalTrigger')
  await perform('workflow.pollNow')
  await perform('workflow.clearExternalTrigger')
  expect(stored('Offer')).toMatchObject({ trigger_type: 'manual', schedule_cron: null })

  const waits = () => page.locator('[data-tvk-control^="workflows.run-"]', { hasText: 'Approve' }).waitFor()
  for (const answer of ['approveStep', 'skipStep']) {
    await perform('workflow.runNow')
    await waits()
    await perform('workflow.overrideBranch', { branch: 'Yes' })
    await page.getByText('Step 1').waitFor()
    await perform(`workflow.${answer}`)
    await page.getByText('Completed.').waitFor()
  }
  await perform('workflow.runNow')
  await waits()
  await perform('workflow.cancelRun')
  expect([runs('completed'), runs('failed')]).toEqual([2, 1])

  await perform('workflow.view')
  await perform('workflow.read')
  await perform('workflow.select')
  await page.evaluate(async () => {
    for (const name of ['Mended', 'Dropped']) await window.tavik.workflows.create({ name, status: 'draft' })
  })
  await perform('workflow.activate', { workflow: 'Mended' })
  expect(stored('Mended')?.status).toBe('active')
  await perform('workflow.discardDraft', { workflow: 'Dropped' })
  await perform('workflow.delete')
  vendors.ollama.always('{"sufficient": false, "questions": ["Who writes?"]}')
  await perform('workflow.generate', { description: 'Answer enquiries' })
  expect(rows.map(({ id }) => id).filter(id => !done.has(id))).toEqual([])
})
