import { expect } from 'vitest'
import { action, button, meetKaelo, say, talk } from './chief.ts'
import { hire } from './hire.ts'
import { school, startSites } from './sites.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import { lessons } from './vendors/teaching.ts'
import type { AppWindow } from './window.ts'

const vendors = await startVendors()
const sites = await startSites({ 'school.example': school })
const story = storyWith(() => ({ addresses: vendors.addresses, env: sites.env }))

/** One page for each module; the fifth is gone. */
const plan = [1, 2, 3, 4, 0, 6].map(page => [`http://school.example/${page}`])

async function setUp(main: AppWindow) {
  await meetKaelo(main)
  await main.click('chief.set-up-hr')
  await main.type('hrOnboarding.name', 'Ansel')
  await main.click('onboarding.hr.complete')
  await main.page.getByText('There is no HR agent yet').waitFor({ state: 'detached' })
}

/** HR's steps wait for the user, one after the other. */
async function approveSteps(main: AppWindow, count: number) {
  await main.show('approvals')
  for (let done = 0; done < count; done++) {
    await button(main, 'approvals.approve').first().click()
    await main.page.getByText('✓ Approved').nth(done).waitFor()
  }
}

story('an agent studies a subject and is examined, by a small model alone', async ({ app }) => {
  await hire(await app.window(), { Tove: 'autonomous' })
  const main = await app.window()
  const { page } = main
  await setUp(main)
  const points = (scenario: number) => (scenario === 4 ? 2 : 5)
  vendors.ollama.always(
    lessons({ plan, points, isChatty: true }, ({ body }) =>
      body.messages.at(-1).content.includes('Teach Tove')
        ? action('curriculum.source', { agent: 'Tove', domain: 'Energy labels' })
        : 'I have begun.',
    ),
  )

  await say(main, 'Teach Tove about energy labels')
  await talk(main).getByText('I have begun.').waitFor()
  await expect.poll(() => main.control('app.play-click-3.approvals').innerText()).toContain('1')
  await main.show('approvals')
  const card = page.getByRole('region', { name: 'Curriculum: Energy labels' })
  await card.getByText('module dropped: path-b/"Daily work"').waitFor()
  await card.getByRole('button', { name: 'RATIFY PATH-A' }).click()
  await card.getByText('Status: ratified').waitFor()

  await main.show('teach')
  await main.click('teach.run-module')
  await page.getByText('This study waits for your approval').waitFor()
  await approveSteps(main, 4)

  await main.show('teach')
  await page.getByText('Tove has passed the quiz').waitFor()
  await main.click('teach.run-scenarios')
  await page.getByText(/Tove failed on “.+”\. Next, Tove studies “Basics” again\./).waitFor()
  await page.getByRole('tab', { name: 'Decides 8/20' }).waitFor()
  await page.getByText('Scenario 4 is answered from the sources.').waitFor()
  await page.getByRole('tab', { name: 'Practice 20/20' }).first().click()
  await page.getByText('For scenario 1 I would take the lamp with 40 watts.').waitFor()
})
