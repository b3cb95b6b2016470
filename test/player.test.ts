/*
 * Checks that the chief can read a form as text while the value of a field marked as secret stays
 * out of the result. The form is filled in first, then the reading is started without waiting for
 * it, so that the page can be watched in the meantime. Afterwards the field has to look as it did
 * before.
 */
import { expect } from 'vitest'
import type { DispatchOutcome } from '../src/main/chief/capabilities/index.ts'
import { storyWith } from './story.ts'

const story = storyWith(() => ({ fromSources: true }))

story('the chief reads a screen, but no secret that is being typed there', async ({ app }) => {
  const main = await app.window()
  await main.invoke('projectSwitcher.toggle-open')
  await main.invoke('projectSwitcher.new-client')
  await main.type('projectSwitcher.client-name', 'Orrin & Vale')
  // No form here asks for a secret, so the test adds such a field.
  await main.page.evaluate(() => {
    const key = document.createElement('input')
    key.value = 'hunter2'
    key.dataset.tvkSecret = 'true'
    document.querySelector('[data-tvk-read-surface="projects"]')?.append(key)
  })
  const shape = () =>
    main.page.evaluate(() => {
      // Gives null where the field is missing, which would fail the first check below.
      const key = document.querySelector('input[data-tvk-secret]')
      return key && getComputedStyle(key).getPropertyValue('-webkit-text-security')
    })

  expect(await shape()).toBe('none')
  const reading = app.call(
    'capabilities',
    'dispatchDescriptor',
    'projects.view',
    {},
    {
      workspaceId: 'ws-default',
      chiefAgentId: null,
      sessionId: 'a-conversation',
      approved: false,
      triggeringMessage: '',
    },
  ) as Promise<DispatchOutcome>
  // The secret is covered, since pictures of the run are stored.
  await expect.poll(shape, { interval: 20 }).toBe('disc')
  // Awaited only now: once the reading has ended, the cover is gone again and the poll would miss
  // it.
  const outcome = JSON.stringify(await reading)
  expect(outcome).toContain('Client name…: Orrin & Vale')
  expect(outcome).not.toContain('hunter2')
  expect(await shape()).toBe('none')
})
