import { startApp } from '../../app.ts'
import type { Figure } from '../figure.ts'
import { DAYS, usedHome, YEARS } from '../usedHome.ts'

const REPEATED = 50

export default {
  name: 'First page of tasks and events after years of work, against the first week',
  limit: 2,
  rounds: 15,
  async prepare() {
    const long = await listing(YEARS)
    const short = await listing(DAYS)
    return {
      ours: long.firstPages,
      bare: short.firstPages,
      async end() {
        await long.end()
        await short.end()
      },
    }
  },
} satisfies Figure

async function listing(size: typeof YEARS) {
  const app = await startApp({ home: await usedHome(size) })
  const { page } = await app.window()
  await page.waitForFunction(async () => (await window.tavik.boot.getState()).done)
  return {
    firstPages: () =>
      page.evaluate(async count => {
        const { tasks, events } = window.tavik
        const begin = performance.now()
        for (let i = 0; i < count; i++) {
          await tasks.list('ws-default', { limit: 50 })
          await tasks.list('ws-default', { limit: 50, agentId: 'agent-3' })
          await tasks.list('ws-default', { limit: 50, status: 'running' })
          await events.list('ws-default', 50)
        }
        return (performance.now() - begin) / count
      }, REPEATED),
    async end() {
      await app.quit()
      app.home.remove()
    },
  }
}
