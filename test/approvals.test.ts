/*
 * Plays two stories on the approvals page, with agents whose steps wait for a yes. The first
 * presses at raw pointer positions while entries come, go and scroll, and reads from the task list
 * which step was answered. The second follows one card while its agent is deleted and its step
 * corrected, and reads the card's text after each change.
 */
import { expect } from 'vitest'
import { hire } from './hire.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import { draw, run } from './workflow.ts'

const { ollama, addresses } = await startVendors()
const story = storyWith(() => ({ addresses }))

story('a click answers the step that it was aimed at, whatever comes and goes', async ({ app }) => {
  await hire(await app.window(), { Otto: 'supervised' })
  const main = await app.window()
  const { page } = main
  ollama.always('Done.')
  const begin = async (name: string) => run(main, await draw(main, name, [{ name, agent: 'Otto' }]))
  // A task counts as answered once it has left `paused_approval`. The later task comes first in
  // the list, so Cleo stands before Bob.
  const answered = () =>
    page.evaluate(async () => {
      const tasks = await window.tavik.tasks.list('ws-default')
      return tasks.filter(({ status }) => status !== 'paused_approval').map(({ text }) => text)
    })
  // Presses wherever the pointer already is. A locator's click would move it to the button first
  // and so hide a wrong aim.
  const press = async () => {
    await page.mouse.down()
    await page.mouse.up()
  }

  for (const name of ['Mail Ann', 'Mail Bob']) await begin(name)
  await main.show('approvals')
  const approve = page.getByRole('button', { name: 'Approve', exact: true })
  await approve.nth(1).waitFor()
  const { x, y } = (await approve.nth(1).boundingBox()) ?? { x: 0, y: 0 }
  await page.mouse.move(x + 9, y + 9)
  await begin('Mail Cleo')
  await approve.nth(2).waitFor()
  await press()
  await expect.poll(answered).toEqual(['Mail Bob'])

  // When an entry is settled, the next one moves into its place.
  await main.invoke('approvals.refresh')
  await expect.poll(async () => (await approve.nth(1).boundingBox())?.y).toBe(y)
  // Cleo's button has slid under a resting pointer, so neither press counts, not even after a
  // second's wait. Moving by 3 pixels makes it a deliberate aim.
  await press()
  await page.waitForTimeout(1100)
  await press()
  await page.mouse.move(x + 12, y + 9)
  expect(await answered()).toEqual(['Mail Bob'])
  await press()
  await expect.poll(answered).toEqual(['Mail Cleo', 'Mail Bob'])

  // If the user scrolls a button under the pointer, they mean that button.
  await page.setViewportSize({ width: 960, height: 600 })
  for (const name of ['1', '2', '3', '4', '5', '6']) await begin(`Mail ${name}`)
  await approve.nth(6).waitFor()
  const { y: top } = (await approve.nth(1).boundingBox()) ?? { y: 0 }
  const { x: left, y: below } = (await approve.nth(3).boundingBox()) ?? { x: 0, y: 0 }
  // The wheel takes the button at index 3 from `below` to `top - 39`, so the pointer at `top - 30`
  // ends 9 pixels inside it. Ann still has index 0, hence index 3 is Mail 3.
  await page.mouse.move(left + 9, top - 30)
  await page.mouse.wheel(0, below - top + 39)
  await expect.poll(async () => (await approve.nth(3).boundingBox())?.y).toBeCloseTo(top - 39, 0)
  await press()
  await expect.poll(answered).toContain('Mail 3')
})

story('a card says what was approved, and no longer what was in its way', async ({ app }) => {
  await hire(await app.window(), { Otto: 'supervised', Nora: 'supervised' })
  const main = await app.window()
  const { page } = main
  ollama.always('Done.')
  const workflowId = await draw(main, 'Bakery', [{ name: 'Order 100 rolls', agent: 'Nora' }])
  await run(main, workflowId)
  await main.show('approvals')
  const card = page.getByRole('listitem').filter({ hasText: 'Bakery' })
  await card.getByText('Order 100 rolls').waitFor()
  const ids = new Map(
    await page.evaluate(async () =>
      (await window.tavik.agents.list('ws-default')).map(({ name, id }) => [name, id] as const),
    ),
  )
  // With its agent gone, the step cannot go ahead: the card names the obstacle until the step gets
  // another agent.
  await page.evaluate(id => window.tavik.agents.delete(id), ids.get('Nora') ?? '')
  await card.getByRole('button', { name: 'Approve' }).click()
  await card.getByText('Nora was deleted').waitFor()
  await page.evaluate(
    async ([workflowId, agentId]) => {
      const [step] = await window.tavik.workflows.listSteps(workflowId)
      const corrected = { agentId, instructionTemplate: 'Order 10 rolls' }
      await window.tavik.workflows.updateStep(step?.id ?? '', corrected)
    },
    [workflowId, ids.get('Otto') ?? ''] as const,
  )
  await card.getByText('(Otto): Order 10 rolls').waitFor()
  expect(await card.getByText('was deleted').count()).toBe(0)
  await card.getByRole('button', { name: 'Approve' }).press('Enter')
  await card.getByText('✓ Approved').waitFor()
  await card.getByText('(Otto): Order 10 rolls').waitFor()
})
