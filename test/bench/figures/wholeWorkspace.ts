/*
 * Finds the longest wait for ordinary lists while a backup and the diagnostics run on a workspace
 * with years of data. The other side is a constant, so the limit of 1 means 100 ms.
 */
import { startApp } from '../../app.ts'
import type { Figure } from '../figure.ts'
import { usedHome, YEARS } from '../usedHome.ts'

export default {
  name: 'The longest request during a backup and diagnostics after years of work, against 100 ms',
  limit: 1,
  rounds: 3,
  async prepare() {
    const home = await usedHome(YEARS)
    const app = await startApp({ home })
    const { page } = await app.window()
    // Work still going on from the start would otherwise count as part of the first round.
    await page.waitForFunction(async () => (await window.tavik.boot.getState()).done)
    return {
      async ours() {
        // Answered ahead of `backupStart`, in each round and with the same file name.
        app.person.answer('dialog.showSaveDialog', { canceled: false, filePath: home.inside('saved.zip') })
        return page.evaluate(async () => {
          const { events, tasks, workspaceFs } = window.tavik
          let isDone = false
          // `finally` stops the loop after a failure too, and keeps the error for the await below.
          const work = Promise.all([workspaceFs.backupStart(), workspaceFs.diagnostics()]).finally(() => {
            isDone = true
          })
          let longest = 0
          while (!isDone) {
            const begun = performance.now()
            await Promise.all([events.list('ws-default', 50), tasks.list('ws-default', { limit: 50 })])
            longest = Math.max(longest, performance.now() - begun)
            await new Promise(resolve => setTimeout(resolve, 5))
          }
          const [backup] = await work
          if (!backup.ok) throw new Error(backup.error)
          return longest
        })
      },
      bare: async () => 100,
      async end() {
        await app.quit()
        home.remove()
      },
    }
  },
} satisfies Figure
