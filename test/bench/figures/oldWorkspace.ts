import { startApp } from '../../app.ts'
import type { Figure } from '../figure.ts'
import { watchRequests } from '../longestRequest.ts'
import { usedHome, YEARS } from '../usedHome.ts'

export default {
  name: 'The longest request while a task, Memory and Workspace open and Events are searched after years of work, against 250 ms',
  limit: 1,
  rounds: 3,
  async prepare() {
    const home = await usedHome(YEARS)
    return {
      /** Each time anew: what was read once is quickly there. */
      async ours() {
        const app = await startApp({ home })
        const { page, show, click, type } = await app.window()
        await page.waitForFunction(async () => (await window.tavik.boot.getState()).done)
        const longest = await page.evaluateHandle(watchRequests)
        await show('telemetry')
        await page.getByText('Write offer 45000 for our lamps').first().click()
        await page.getByText('Related memory').first().waitFor()
        await page.keyboard.press('Escape')
        await show('memory')
        await page.getByText(`Task ${YEARS.notes}`).first().waitFor()
        await show('workspace')
        await page.getByText('Write an offer').first().waitFor()
        await show('events')
        await type('app.search-events', 'offer 1 lamps nobody')
        await page.getByText('No event matches').waitFor()
        await click('app.play-click-3.telemetry')
        const waited = await longest.evaluate(({ end }) => end())
        await app.quit()
        return waited
      },
      bare: async () => 250,
      end: async () => home.remove(),
    }
  },
} satisfies Figure
