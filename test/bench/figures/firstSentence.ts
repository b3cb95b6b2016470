import { startApp } from '../../app.ts'
import { startVendors } from '../../vendors/index.ts'
import { MP3 } from '../../vendors/media.ts'
import { serveVoices } from '../../vendors/speech.ts'
import { type Figure, timed } from '../figure.ts'

/** How long a fast service takes for a short sentence. */
const SPEAKING_MS = 300

export default {
  name: 'First sentence of a reply heard, against the bare speech request and its decoding',
  limit: 1.2,
  rounds: 15,
  async prepare() {
    const { addresses, elevenlabs } = await startVendors()
    elevenlabs.on('/ada', async () => {
      await new Promise(resolve => setTimeout(resolve, SPEAKING_MS))
      return new Response(new Uint8Array(MP3))
    })
    serveVoices(elevenlabs, { voices: ['Ada'] })
    const app = await startApp({ addresses })
    const { page } = await app.window()
    await page.evaluate(async () => {
      await window.tavik.voice.setConfig({ voiceMode: 'ptt' })
      await window.tavik.voice.connectProvider('elevenlabs', 'voice', 'key')
    })
    const sound = MP3.toString('base64')
    return {
      ours: () =>
        timed(async () => {
          const heard = app.orb(WHEN_HEARD)
          await page.evaluate(async () => {
            const answer = await window.tavik.voice.speakStreamStart()
            if (answer.ok) void window.tavik.voice.speakStreamText(answer.streamId, 'Good morning. Shall')
          })
          await heard
        }),
      bare: () =>
        timed(async () => {
          const answer = await fetch(`${addresses.elevenlabs}/v1/text-to-speech/ada`, {
            method: 'POST',
            headers: { 'xi-api-key': 'key' },
            body: '{}',
          })
          await answer.arrayBuffer()
          await app.orb(
            `new OfflineAudioContext(1, 1, 44100).decodeAudioData(Uint8Array.from(atob('${sound}'), c => c.charCodeAt(0)).buffer).then(() => {})`,
          )
        }),
      async end() {
        await app.quit()
        app.home.remove()
      },
    }
  },
} satisfies Figure

/** Runs in the page that plays the sound. */
const WHEN_HEARD = `new Promise(resolve => {
  const { prototype } = AudioBufferSourceNode
  const { start } = prototype
  prototype.start = function (...args) {
    prototype.start = start
    start.apply(this, args)
    resolve()
  }
})`
