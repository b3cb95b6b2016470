import { readFileSync } from 'node:fs'
import { expect } from 'vitest'
import type { App, Options } from './app.ts'
import { action, button, meetKaelo, say, talk } from './chief.ts'
import { microphone, sound } from './sound.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import { serveTranscripts, serveVoices } from './vendors/speech.ts'
import type { AppWindow } from './window.ts'

const vendors = await startVendors()
const { addresses, ollama, openai, elevenlabs } = vendors
const story = storyWith(() => ({ addresses }))

const TITLE = 'Kaelo — Voice Cockpit'

const windowOf = async (app: App) => (await app.person.look()).find(({ title }) => title === TITLE)
const toggle = (app: App) => app.orb('overlayBridge.cockpitToggle()')

story(
  'a double click opens the cockpit where it was left, brings it back, and closes it',
  async ({ start, home }) => {
    const app = await start({ home })
    const main = await app.window()
    await meetKaelo(main)
    await toggle(app)
    const { page } = await app.window('cockpit/index')
    await expect.poll(() => windowOf(app)).toMatchObject({ isVisible: true, isFocused: true })

    await page.evaluate(() => window.tavik.window.maximizeToggle())
    const stored = () => home.query("SELECT value FROM app_prefs WHERE key = 'chief_cockpit_placement'")
    await expect.poll(stored).toEqual([{ value: '{"x":510,"y":220,"width":900,"height":640}' }])
    await page.evaluate(() => window.tavik.window.minimize())
    await toggle(app)
    await expect.poll(() => windowOf(app)).toMatchObject({ isMinimized: false, isFocused: true })
    // The settings have a button for users who don't know the double click. Unlike that, it never closes the cockpit.
    await main.click('app.openSettings')
    await main.click('settings.sound')
    await main.click('settings.open-cockpit')
    await page.evaluate(() => window.tavik.window.minimize())
    await main.click('settings.open-cockpit')
    await expect.poll(() => windowOf(app)).toMatchObject({ isMinimized: false, isFocused: true })
    await toggle(app)
    await expect.poll(() => windowOf(app)).toBeUndefined()

    // If the page crashes, the window has no buttons left, so it has to close.
    await toggle(app)
    const again = await app.window('cockpit/index')
    const session = await again.page.context().newCDPSession(again.page)
    session.send('Page.crash').catch(() => {})
    await expect.poll(() => windowOf(app)).toBeUndefined()
  },
)

/** Opens the main window, in which a user can talk with Kaelo, and then the cockpit. */
async function openCockpit(start: (options: Options) => Promise<App>, options: Options = {}) {
  const app = await start({ addresses, args: microphone('request.wav'), ...options })
  const main = await app.window()
  await meetKaelo(main)
  serveVoices(elevenlabs, { voices: ['Ada', 'Bo'] }, () => readFileSync(sound('reply.mp3')))
  await main.page.evaluate(async () => {
    const { providers, voice } = window.tavik
    const openAI = {
      vendor: 'openai',
      name: 'OpenAI',
      type: 'cloud',
      defaultModel: '',
      enabled: true,
    } as const
    await providers.add(openAI, 'key')
    await voice.connectProvider('elevenlabs', 'voice', 'key')
    await voice.setConfig({ voiceMode: 'ptt' })
  })
  await main.control('chief.talk').dblclick()
  const cockpit = await app.window('cockpit/index')
  await cockpit.waitForControl('cockpit.orb')
  return { app, main, cockpit }
}

/** Waits until the cockpit shows this state, and that there is sound. */
const heard = ({ page }: AppWindow, state: string) =>
  page.getByLabel('Telemetry', { exact: true }).filter({ hasText: state }).filter({ hasText: 'dB' }).waitFor()

story('who holds the large orb is heard and answered, and reads it in both windows', async ({ start }) => {
  const { app, main, cockpit } = await openCockpit(start)
  await main.page.evaluate(() => window.tavik.window.minimize())
  serveTranscripts(openai, 'Create a project named Lamps.')
  ollama.next(`I create it. ${action('project.create', { name: 'Lamps' })}`, 'The project is there.')

  await cockpit.control('cockpit.orb').hover()
  await cockpit.page.mouse.down()
  await heard(cockpit, 'MIC HOT')
  await cockpit.picture('cockpit-heard')
  await cockpit.page.waitForTimeout(2500)
  await cockpit.page.mouse.up()
  const read = cockpit.page.getByLabel('Transcript', { exact: true })
  // This takes longer the first time, since the detector for speech has to be loaded.
  await read.getByText('Create a project named Lamps.').waitFor({ timeout: 30_000 })
  await heard(cockpit, 'RESPONDING')
  await cockpit.picture('cockpit-answers')
  for (const place of [read, talk(main)]) {
    for (const text of ['Create a project named Lamps.', 'The project is there.'])
      await place.getByText(text).waitFor()
  }
  expect(app.home.query('SELECT name FROM projects')).toEqual([{ name: 'Lamps' }])
})

story(
  'the cockpit follows the conversation that the main window shows, and its questions',
  async ({ app }) => {
    const main = await app.window()
    await meetKaelo(main)
    await main.page.evaluate(() => window.tavik.projects.create({ name: 'Lamps' }))
    await toggle(app)
    const { page } = await app.window('cockpit/index')
    const read = page.getByLabel('Transcript', { exact: true })

    ollama.next(action('project.delete', { project: 'Lamps' }))
    await say(main, 'Delete the lamps.')
    await read.getByText('Waits for your answer in the main window.').waitFor()
    await button(main, 'chief.approve').click()
    await talk(main).getByText('press the marked button').waitFor()
    await read.getByText('The last step was left to you.').waitFor()
    const announced = page.getByRole('log', { name: 'Announcements' }).getByText('left to you')
    await expect.poll(() => announced.count()).toBe(1)
    await main.page.keyboard.press('Escape')

    ollama.next({ text: 'Lamps are old. '.repeat(30), rate: 5 })
    await say(main, 'Tell me of lamps.')
    await read.getByText('Lamps are old.').first().waitFor()
    await main.click('chief.new-conversation')
    const nothing = read.getByText('Waiting for the next exchange')
    await nothing.waitFor()
    // The reply belongs to the first conversation, and goes on there.
    await page.waitForTimeout(1000)
    expect(await nothing.count()).toBe(1)
    await main.page.reload()
    await expect
      .poll(() => page.evaluate(() => window.tavik.overlay.getConsoleInfo()))
      .toMatchObject({ sessionId: null })
  },
)

story('however a hold ends, the microphone is closed at once, and only its own', async ({ start }) => {
  const { app, main, cockpit } = await openCockpit(start)
  const { mouse } = cockpit.page
  const open = main.control('chief.mic-off')
  const isHeard = () => main.page.evaluate(async () => (await window.tavik.overlay.getState()).isHearing)
  const hold = async (id: string) => {
    await cockpit.control(id).hover()
    await mouse.down()
    await open.waitFor()
  }
  const ends: readonly (() => Promise<unknown>)[] = [
    () => mouse.up(),
    () => mouse.move(1, 1),
    // This brings another window to the front.
    () => main.page.evaluate(() => window.tavik.voice.needsUser()),
    () => toggle(app),
  ]
  for (const end of ends) {
    await hold('cockpit.hold-to-talk')
    await end()
    await open.waitFor({ state: 'detached' })
    expect(await isHeard()).toBe(false)
    await mouse.up().catch(() => {})
  }

  // A recording that was begun in the main window isn't ended from here.
  const { page } = await reopened(app)
  await main.control('chief.talk').hover()
  await main.page.mouse.down()
  await open.waitFor()
  await page.evaluate(() => window.tavik.voice.orbPtt(false))
  await toggle(app)
  await main.page.waitForTimeout(500)
  expect(await isHeard()).toBe(true)
  await main.page.mouse.up()
  await open.waitFor({ state: 'detached' })
})

async function reopened(app: App): Promise<AppWindow> {
  await expect.poll(() => windowOf(app)).toBeUndefined()
  await toggle(app)
  return app.window('cockpit/index')
}

story(
  'what is chosen in the cockpit holds for the next reply, and after a crash',
  async ({ start, home }) => {
    const { app, main, cockpit } = await openCockpit(start, { home })
    await cockpit.page.getByTitle('Open quick settings').click()
    await cockpit.click('cockpit.voice-pick.bo')
    await cockpit.click('cockpit.presence-accent.#7C4DFF')
    await cockpit.click('cockpit.voice-mode.conversational')
    await main.waitForControl('chief.arm-wake')
    await app.kill()

    const again = await start({ home, addresses })
    const { page } = await again.window()
    const stored = await page.evaluate(async () => [
      await window.tavik.voice.getConfig(),
      await window.tavik.overlay.getPrefs(),
    ])
    expect(stored).toMatchObject([
      { voiceMode: 'conversational', voiceCharacterId: 'bo' },
      { accentColor: '#7C4DFF' },
    ])
    elevenlabs.asked.length = 0
    await page.evaluate(() => window.tavik.voice.speak('Hello.'))
    expect(elevenlabs.asked.at(-1)?.path).toBe('/v1/text-to-speech/bo')
  },
)

story(
  'for those who want less motion, the orb stands still and yet tells what Kaelo does',
  async ({ start }) => {
    const app = await start({ addresses })
    const main = await app.window()
    await meetKaelo(main)
    await toggle(app)
    const { page } = await app.window('cockpit/index')
    const picture = async () => (await page.locator('canvas').first().screenshot()).toString('base64')
    const isStill = async () => {
      const before = await picture()
      await page.waitForTimeout(300)
      return before === (await picture())
    }
    await expect.poll(isStill).toBe(true)
    const atRest = await picture()
    ollama.next({ text: 'Lamps are old. '.repeat(40), rate: 8 })
    await say(main, 'Tell me of lamps.')
    await expect.poll(picture).not.toBe(atRest)
    await expect.poll(isStill).toBe(true)
    await page.emulateMedia({ reducedMotion: 'no-preference' })
    await expect.poll(isStill).toBe(false)
  },
)
