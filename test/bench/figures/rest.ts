import { readdirSync, readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { type App, startApp } from '../../app.ts'
import { BARE } from '../bare.ts'
import type { Figure } from '../figure.ts'

const SECONDS = 10

export default {
  name: 'An application at rest, against a bare window',
  limit: 4,
  rounds: 3,
  on: 'linux',
  async prepare() {
    const app = await startApp()
    const main = await app.window()
    // The first click has some effects of its own, such as opening the sound output.
    await main.show('telemetry')
    const bare = await startApp({ main: BARE })
    await bare.window()
    return {
      ours: () => workIn(app),
      bare: () => workIn(bare),
      async end() {
        for (const each of [app, bare]) {
          await each.quit()
          each.home.remove()
        }
      },
    }
  },
} satisfies Figure

/** For how many milliseconds of each second the application's processes are working. */
async function workIn({ pid }: App): Promise<number> {
  const before = spent(pid)
  await sleep(SECONDS * 1000)
  return (spent(pid) - before) / SECONDS
}

/** How long a process and all its children have worked until now. */
function spent(pid: number): number {
  const threads = readdirSync(`/proc/${pid}/task`).map(id => `/proc/${pid}/task/${id}`)
  const own = threads.map(thread => Number(readFileSync(`${thread}/schedstat`, 'utf8').split(' ')[0]) / 1e6)
  const children = threads.flatMap(thread => readFileSync(`${thread}/children`, 'utf8').trim().split(' '))
  return [...own, ...children.filter(Boolean).map(child => spent(Number(child)))].reduce((a, b) => a + b, 0)
}
