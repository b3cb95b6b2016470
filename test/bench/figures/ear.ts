import { startApp } from '../../app.ts'
import { microphone } from '../../sound.ts'
import type { Figure } from '../figure.ts'
import { workIn } from '../working.ts'

export default {
  name: 'Waiting for “Hey Kaelo” in a quiet room, against not waiting',
  limit: 7,
  rounds: 2,
  on: 'linux',
  async prepare() {
    const apps = [
      await startApp({ args: microphone('silence.wav') }),
      await startApp({ args: microphone('silence.wav') }),
    ] as const
    const [ours, bare] = apps
    for (const app of apps) await (await app.window()).show('telemetry')
    const main = await ours.window()
    await main.page.evaluate(async () => {
      await window.tavik.voice.setConfig({ voiceMode: 'conversational' })
      await window.tavik.wake.arm()
    })
    await main.page.getByText('Waits for “Hey Kaelo”').waitFor()
    return {
      ours: () => workIn(ours),
      bare: () => workIn(bare),
      async end() {
        for (const each of apps) {
          await each.quit()
          each.home.remove()
        }
      },
    }
  },
} satisfies Figure
