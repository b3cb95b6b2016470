import { startApp } from '../../app.ts'
import { BARE } from '../bare.ts'
import type { Figure } from '../figure.ts'

const REQUESTS = 200

export default {
  name: 'A request over the bridge, against a bare message',
  limit: 1.3,
  rounds: 15,
  async prepare() {
    const app = await startApp()
    const { page } = await app.window()
    await page.waitForFunction(async () => (await window.tavik.boot.getState()).done)
    const answer = await page.evaluate(() => window.tavik.system.ping())
    const bare = await startApp({ main: BARE, env: { BARE_ANSWER: JSON.stringify(answer) } })
    const { page: barePage } = await bare.window()
    return {
      ours: () =>
        page.evaluate(async count => {
          const begin = performance.now()
          for (let i = 0; i < count; i++) await window.tavik.system.ping()
          return (performance.now() - begin) / count
        }, REQUESTS),
      bare: () =>
        barePage.evaluate(async count => {
          const begin = performance.now()
          for (let i = 0; i < count; i++) await window.bare.ask()
          return (performance.now() - begin) / count
        }, REQUESTS),
      async end() {
        for (const each of [app, bare]) {
          await each.quit()
          each.home.remove()
        }
      },
    }
  },
} satisfies Figure
