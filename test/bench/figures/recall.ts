import { startApp } from '../../app.ts'
import { emptyHome } from '../../home.ts'
import type { Figure } from '../figure.ts'
import { note } from '../usedHome.ts'

const NOTES = 10_000
const QUERY = 'Compare the offers of three banks for a loan and write the result into the monthly report'

export default {
  name: 'A search of 10,000 notes from the second one on, against 100 ms',
  limit: 1,
  rounds: 30,
  async prepare() {
    const home = emptyHome()
    for (let i = 0; i < NOTES; i++) home.write(`DuvevOV/memory/vault/note-${i}.md`, note(i))
    const app = await startApp({ home })
    const { page } = await app.window()
    await page.waitForFunction(async () => (await window.tavik.boot.getState()).done)
    return {
      ours: () =>
        page.evaluate(async query => {
          const begin = performance.now()
          const found = await window.tavik.memoryVault.recall(query)
          if (found.length !== 5) throw new Error(`${found.length} notes were found`)
          return performance.now() - begin
        }, QUERY),
      bare: async () => 100,
      async end() {
        await app.quit()
        home.remove()
      },
    }
  },
} satisfies Figure
