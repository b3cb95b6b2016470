import { type Options, startApp } from '../../app.ts'
import { emptyHome } from '../../home.ts'
import { BARE } from '../bare.ts'
import type { Figure } from '../figure.ts'

export default {
  name: 'Start to first painted page, against an empty window',
  limit: 1.5,
  rounds: 7,
  async prepare() {
    const homes = { ours: emptyHome(), bare: emptyHome() }
    return {
      ours: () => paintedAfter({ home: homes.ours }),
      bare: () => paintedAfter({ home: homes.bare, main: BARE }),
      async end() {
        homes.ours.remove()
        homes.bare.remove()
      },
    }
  },
} satisfies Figure

async function paintedAfter(options: Options): Promise<number> {
  const begin = Date.now()
  const app = await startApp({ ...options, undisturbed: 2000 })
  try {
    const { page } = await app.window()
    const painted = await page.waitForFunction(() => {
      const [paint] = performance.getEntriesByName('first-paint')
      return paint && performance.timeOrigin + paint.startTime
    })
    return ((await painted.jsonValue()) ?? 0) - begin
  } finally {
    await app.quit()
  }
}
