/*
 * Measures a pass over a notes vault that has already been matched with the workspace, against
 * merely reading and hashing the files. Preparing creates 300 agents, picks the vault and runs the
 * first pass, so that the measured ones have nothing to carry over. Each round also watches how
 * long the page waits for other requests meanwhile.
 */
import { createHash } from 'node:crypto'
import { globSync, mkdirSync, readFileSync } from 'node:fs'
import { startApp } from '../../app.ts'
import { emptyHome } from '../../home.ts'
import { type Figure, timed } from '../figure.ts'

const AGENTS = 300
const LONGEST_WAIT_MS = 100

export default {
  name: 'A pass over a notes vault with 300 agents and nothing new, against hashing the files',
  limit: 2,
  rounds: 15,
  async prepare() {
    const home = emptyHome()
    const app = await startApp({ home })
    const { page } = await app.window()
    const vault = home.inside('Notes')
    mkdirSync(vault)
    // The folder dialog gets its answer ahead of `vault.pick`, since nobody is there to choose.
    app.person.answer('dialog.showOpenDialog', { canceled: false, filePaths: [vault] })
    await page.evaluate(async count => {
      const { agents, vault } = window.tavik
      for (let n = 0; n < count; n++) {
        await agents.create({ workspaceId: 'ws-default', name: `Agent ${n}`, icon: '', color: '' })
      }
      await vault.pick()
      await vault.sync()
    }, AGENTS)
    // Listed after the first pass, so that the files it wrote to the vault count as well.
    const files = ['DuvevOV/workspace/agents/*/*.md', 'Notes/DuvevOV/*/*.md'].flatMap(pattern =>
      globSync(home.inside(pattern)),
    )
    return {
      ours: async () => {
        const { took, longest } = await page.evaluate(async () => {
          const { system, vault } = window.tavik
          const begin = performance.now()
          let took = 0
          let longest = 0
          const pass = vault.sync().then(({ toVault, toWorkspace }) => {
            // A pass that copies files would measure something else, so it fails the round.
            if (toVault + toWorkspace > 0) throw new Error('There was something new')
            took = performance.now() - begin
          })
          // `took` is both the result and the sign to stop: it stays 0 until the pass has ended.
          while (took === 0) {
            const asked = performance.now()
            await system.ping()
            longest = Math.max(longest, performance.now() - asked)
            await new Promise(resolve => setTimeout(resolve, 5))
          }
          await pass
          return { took, longest }
        })
        // A second limit, apart from the ratio: even a fast pass fails if one request took more
        // than 100 ms.
        if (longest > LONGEST_WAIT_MS) throw new Error(`A page waited for ${Math.round(longest)} ms`)
        return took
      },
      bare: () =>
        timed(async () => {
          for (const file of files) createHash('sha256').update(readFileSync(file)).digest('hex')
        }),
      async end() {
        await app.quit()
        home.remove()
      },
    }
  },
} satisfies Figure
