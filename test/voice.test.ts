import { expect } from 'vitest'
import { meetKaelo, say, talk } from './chief.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import { serveVoices } from './vendors/speech.ts'
import type { AppWindow } from './window.ts'

const vendors = await startVendors()
const { addresses, ollama, elevenlabs } = vendors
const story = storyWith(() => ({ addresses }))

const spoken = () => elevenlabs.asked.flatMap(({ body }) => body?.text ?? [])

/** Connects a voice as its user does, and leaves the settings open at their Sound tab. */
async function connectVoice(main: AppWindow): Promise<void> {
  serveVoices(elevenlabs, { voices: ['Ada', 'Bo'] })
  await main.click('app.openSettings')
  await main.click('settings.connections')
  await main.click('settings.toggle-show-voice-connect')
  await main.type('settings.eleven-labs-api-key', 'key')
  await main.page.keyboard.press('Enter')
  await main.page.getByText('✓ connected').waitFor()
  await main.click('settings.sound')
}

story('Kaelo reads its replies aloud, and falls silent when it is told to', async ({ app }) => {
  const main = await app.window()
  await meetKaelo(main)
  await connectVoice(main)
  await main.click('settings.voice-mode.ptt')
  await main.click('settings.ctrl-6')
  await main.click('settings.select.bo')
  await main.picture('voice-settings')
  await main.click('settings.close')

  ollama.next('Good morning. It costs 3.50 now. `Done`.')
  await say(main, 'Good morning')
  await talk(main).getByText('It costs').waitFor()
  await expect.poll(spoken).toEqual(['Good morning.', 'It costs 3.50 now.', 'Done.'])
  expect(elevenlabs.asked.at(-1)?.path).toBe('/v1/text-to-speech/bo')
  // Its three seconds of sound go on after the text.
  const stop = main.control('chief.stop')
  await stop.waitFor()
  await stop.waitFor({ state: 'detached' })

  for (const silence of [() => main.click('chief.stop'), () => main.page.keyboard.press('Escape')]) {
    elevenlabs.asked.length = 0
    ollama.next('One. Two. Three. Four. Five. Six. Seven. Eight. Nine. Ten. Eleven. Twelve.')
    await say(main, 'Count')
    await stop.waitFor()
    await expect.poll(spoken).toContain('Twelve.')
    await silence()
    await stop.waitFor({ state: 'detached', timeout: 5000 })
  }

  serveVoices(elevenlabs, { voices: ['Bo'], key: 'another' })
  ollama.next('You can read this.')
  await say(main, 'And now?')
  await main.page.getByText('This reply could not be read aloud. ElevenLabs').waitFor()
})
