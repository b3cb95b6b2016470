import { execFile } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { startApp } from '../../app.ts'
import { copyApplication } from '../../copyApplication.ts'
import { emptyHome } from '../../home.ts'
import { signIn } from '../../signIn.ts'
import { installTranscriber, speech } from '../../transcriber/index.ts'
import { type Figure, timed } from '../figure.ts'

/** How long the real transcriber takes for a sentence on a fast computer. */
const TRANSCRIBING_MS = 1000

export default {
  name: 'What was said in a meeting, as a line on the page, against the bare transcriber',
  limit: 1.2,
  rounds: 15,
  async prepare() {
    const home = emptyHome()
    const { main, resources } = copyApplication(home)
    const { behave, model } = installTranscriber(resources, home.inside('.config/DuvevOV'))
    behave({ takesMs: TRANSCRIBING_MS })
    const app = await startApp({ home, main })
    const own = await app.window()
    await signIn(own)
    const { page } = own
    const wav = speech('Hello', 10_000)
    await page.evaluate(sound => {
      Object.assign(window, { sound })
      return window.tavik.meeting.start({})
    }, wav)
    const file = home.inside('hello.wav')
    writeFileSync(file, Buffer.from(wav, 'base64'))
    return {
      ours: () =>
        timed(() =>
          page.evaluate(async () => {
            const line = new Promise<void>(resolve => window.tavik.meeting.onTranscriptLine(() => resolve()))
            window.tavik.meeting.segment(Reflect.get(window, 'sound'), 0, 10_000)
            await line
          }),
        ),
      bare: () => timed(() => promisify(execFile)(join(resources, 'whisper-cli'), ['-m', model, '-f', file])),
      async end() {
        await app.kill()
        home.remove()
      },
    }
  },
} satisfies Figure
