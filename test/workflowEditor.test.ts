import { afterAll, expect } from 'vitest'
import { hire } from './hire.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import type { AppWindow } from './window.ts'

const vendors = await startVendors()
afterAll(vendors.stop)
const story = storyWith(() => ({ addresses: vendors.addresses }))

vendors.ollama.always(({ body }) =>
  JSON.stringify(body.messages.at(-1)).includes('Is it ready') ? 'Yes' : 'Three dozen lamps.',
)

const node = ({ page }: AppWindow, name: string) =>
  page.locator('.react-flow__node', { hasText: name }).first()

async function create(main: AppWindow, name: string): Promise<void> {
  await main.show('workflows')
  await main.click('workflows.toggle-creating')
  await main.type('workflows.workflow-name', name)
  await main.page.keyboard.press('Enter')
  await main.waitForControl('workflows.action')
}

story(
  'a workflow is drawn, scheduled, found after a crash, and answered while it runs',
  async ({ home, start }) => {
    const app = await start({ home, addresses: vendors.addresses })
    await hire(await app.window(), { Juno: 'supervised' })
    const main = await app.window()
    const { page } = main
    await create(main, 'Offer')
    for (const kind of ['decision', 'action', 'action', 'action']) await main.click(`workflows.${kind}`)
    await node(main, 'Action 4').waitFor()

    // The branches meet again in the last step.
    await node(main, 'Decision 1').click()
    await main.type('workflows.what-should-this-agent-decide', 'Is it ready?')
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
    await node(main, 'Action 4').click()
    await main.click('workflows.join-mode.any')
    await main.click('workflows.btn-4')
    await main.click('workflows.auto-layout')
    await page.locator('.react-flow__node-trigger').click()
    await main.click('workflows.trigger-type.scheduled')
    await main.type('workflows.time', '07:45')
    await main.click('workflows.btn')
    await page.getByText('Next:').waitFor()
    await app.kill()

    const again = await (await start({ home, addresses: vendors.addresses })).window()
    await again.show('workflows')
    await again.page.getByText('daily 07:45').click()
    await expect.poll(() => again.page.locator('.react-flow__edge').count()).toBe(5)
    await node(again, 'Action 4').click()
    await again.page.getByText('Join Mode (2 incoming branches)').waitFor()
    await again.page.locator('[data-tvk-control="workflows.join-mode.any"][aria-pressed="true"]').waitFor()
    await node(again, 'Action 4').click()

    await again.click('workflows.run-now')
    await again.type('workflows.override-branch-2', 'Perhaps')
    await again.click('workflows.override')
    await again.page.getByText('Choose one of these: Yes, No.').first().waitFor()
    await again.type('workflows.override-branch', 'no')
    await again.page.keyboard.press('Enter')
    // One in its node, one in the run panel.
    await node(again, 'Action 3').getByText('Approve').click()
    await again.click('workflows.run-approve')
    await again.page.getByText('Completed.').waitFor()
    const done = home.query(
      "SELECT workflow_step_order AS step FROM tasks WHERE status = 'done' ORDER BY step",
    )
    expect(done.map(({ step }) => step)).toEqual([1, 3, 4])
  },
)
