import { startApp } from '../../app.ts'
import { BARE } from '../bare.ts'
import type { Figure } from '../figure.ts'
import { workIn } from '../working.ts'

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
