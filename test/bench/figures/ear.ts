import { readFileSync } from 'node:fs'
import * as ort from 'onnxruntime-web'
import { hearPhrase, WAKE_FILES } from '../../../src/renderer/src/components/voice/wakePhrase.ts'
import { startApp } from '../../app.ts'
import { microphone } from '../../sound.ts'
import type { Figure } from '../figure.ts'
import { workIn } from '../working.ts'

export default {
  name: 'Waiting for “Hey Kaelo” in a quiet room, against its bare nets, which never rest',
  limit: 1.7,
  rounds: 2,
  on: 'linux',
  async prepare() {
    const app = await startApp({ args: microphone('silence.wav') })
    const { page } = await app.window()
    await page.evaluate(() => window.tavik.voice.setConfig({ voiceMode: 'conversational' }))
    await page.evaluate(() => window.tavik.wake.arm())
    await page.getByText('Waits for “Hey Kaelo”').waitFor()
    ort.env.wasm.numThreads = 1
    const models = WAKE_FILES.map(file => readFileSync(`out/renderer/detector/${file}`))
    const { hear } = await hearPhrase(ort, models, () => {})
    return {
      ours: () => workIn(app),
      async bare() {
        const before = process.cpuUsage()
        await hear(new Float32Array(160_000))
        const { user, system } = process.cpuUsage(before)
        // Ten seconds of sound, and microseconds of work.
        return (user + system) / 10_000
      },
      end: () => app.quit().then(() => app.home.remove()),
    }
  },
} satisfies Figure
