import { startApp } from '../../app.ts'
import type { Figure } from '../figure.ts'
import { homeWithRuns } from '../usedHome.ts'

const REPEATED = 100

export default {
  name: 'A workflow’s list of runs with 10,000 of them stored, against ten',
  limit: 2,
  rounds: 15,
  async prepare() {
    const many = await listing(10_000)
    const few = await listing(10)
    return {
      ours: many.runs,
      bare: few.runs,
      async end() {
        await many.end()
        await few.end()
      },
    }
  },
} satisfies Figure

async function listing(runs: number) {
  const app = await startApp({ home: await homeWithRuns(runs) })
  const { page } = await app.window()
  return {
    runs: () =>
      page.evaluate(async count => {
        const begin = performance.now()
        for (let i = 0; i < count; i++) await window.tavik.workflows.listRuns('w')
        return (performance.now() - begin) / count
      }, REPEATED),
    async end() {
      await app.quit()
      app.home.remove()
    },
  }
}
