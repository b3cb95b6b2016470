/*
 * Closes the main window on macOS and checks that the orb's page lives on, can bring a window
 * back, and ends with the process when the user quits.
 */
import { expect } from 'vitest'
import { meetKaelo } from './chief.ts'
import { story } from './story.ts'

story('the orb outlives the main window and opens it again, until the user quits', async ({ start }) => {
  const app = await start({ platform: 'darwin' })
  const main = await app.window()
  await meetKaelo(main)
  // The call closes the page it runs in, so its failure is expected.
  await main.page.evaluate(() => window.tavik.window.close()).catch(() => {})
  await expect.poll(() => app.pages().length).toBe(0)
  // The value of the expression is that of its last statement, so the message of the caught error
  // is what comes back.
  const overhear = "try { overlayBridge.on('task:streamChunk', () => {}) } catch ({ message }) { message }"
  expect(await app.orb(overhear)).toContain('is not part of this page')

  await app.orb('overlayBridge.conversationDoorToggle()')
  const again = await app.window()
  await again.page.getByText('Voice is off, so Kaelo can’t hear you').waitFor()

  await again.click('app.toggle-show-user-menu')
  await again.click('app.quit')
  expect(await app.ended).toBe(0)
})
