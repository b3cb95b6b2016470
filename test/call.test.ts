import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { afterAll, expect } from 'vitest'
import { meetKaelo } from './chief.ts'
import { emptyHome } from './home.ts'
import { installCapture } from './mac/capture.ts'
import { installDispatcher } from './mac/dispatcher.ts'
import { startMac } from './mac/index.ts'
import { signIn } from './signIn.ts'
import { microphone } from './sound.ts'
import { storyWith } from './story.ts'
import { installTranscriber } from './transcriber/index.ts'
import { startVendors } from './vendors/index.ts'

/**
 * A call as Meet shows it: its title is the event's. Each participant has a tile, and a generated class marks the one
 * who is speaking. Some tiles have the name only on their menu.
 */
const CALL = `<title>Quarterly review</title>${[
  '<span class="notranslate">Signe Holm</span>',
  '<button aria-label="More options for Otto Berg"></button>',
]
  .map((name, id) => `<div data-participant-id="${id}"><i jsname="QgSmzd"></i>${name}</div>`)
  .join('')}`

/**
 * Fits both Playwright's `waitFor` and Vitest's `poll`, which take the same option.
 */
const PATIENT = { timeout: 60_000 }

const { addresses } = await startVendors()
const desk = await startMac()
const home = emptyHome()
const dispatcher = await installDispatcher(home)
const capture = await installCapture(join(dispatcher.resources, 'tvk-audiotap'))
const { behave } = installTranscriber(dispatcher.resources, home.inside('.config/DuvevOV'))
afterAll(async () => {
  capture.end()
  dispatcher.end()
  await desk.end()
})

const story = storyWith(() => ({
  home,
  main: dispatcher.main,
  platform: 'darwin',
  addresses,
  env: desk.env,
  args: microphone('request.wav'),
}))

/**
 * Sets the state of all tiles at once: those not named lose the mark. The whole HTML of a tile is
 * searched, because Otto's name stands only in the label of his button.
 */
const speaks = (call: Page, ...names: readonly string[]) =>
  call.evaluate(speaking => {
    for (const tile of document.querySelectorAll('[data-participant-id]')) {
      const isSpeaking = speaking.some(name => tile.innerHTML.includes(name))
      tile.querySelector('i')?.classList.toggle('sxlEM', isSpeaking)
    }
  }, names)

story('the user reads who in a call says what, until its sound breaks off', async ({ app }) => {
  const main = await app.window()
  const { page } = main
  await signIn(main)
  await meetKaelo(main)
  behave({ takesMs: 8000, said: ['Two hundred, in two deliveries.'] })

  await main.click('chief.meeting-start')
  await main.click('chief.meeting-place.meet')
  await page
    .getByText('To have the others heard, open the call first. In a browser, keep its tab in front.')
    .waitFor(PATIENT)
  // Opened only after the hint, as the user must first be told that there is no call to be heard
  // yet.
  const call = await desk.visit('https://meet.google.com/abc-defg-hij', CALL)
  dispatcher.other.page = call
  // Stands for the user's return from their browser.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await page.getByText('all that Google Chrome plays, other tabs, too').waitFor(PATIENT)
  await page.getByText('Names on the call’s page').waitFor()
  await main.picture('call-start', { width: 1280, height: 800 })
  await main.click('chief.meeting-consent')
  await main.control('chief.meeting-stop').waitFor(PATIENT)
  // The button to stop may be there before any sound is taken, and words said too early would be
  // lost.
  await expect.poll(capture.isCapturing, PATIENT).toBe(true)

  await speaks(call, 'Signe Holm')
  await capture.say('We hold 68 euros until the end of April.', 2500)
  // With two marked at the same time, nobody can tell whose words these are, so the line below
  // expects `Someone in the call`. With one marked, the name is given, but as a `maybe`.
  await speaks(call, 'Signe Holm', 'Otto Berg')
  await capture.say('Could the first hundred come sooner?', 2500)
  await speaks(call, 'Otto Berg')
  await capture.say('Not before May.', 2500)
  const line = (who: string, words: string) =>
    page.getByRole('listitem').filter({ hasText: who }).getByText(words).waitFor(PATIENT)
  await line('maybe Signe Holm', 'We hold 68 euros')
  await line('Someone in the call', 'Could the first hundred')
  await line('maybe Otto Berg', 'Not before May.')
  await line('You', 'Two hundred, in two deliveries.')
  await main.picture('call', { width: 1280, height: 800 })
  await main.picture('call-small', { width: 960, height: 600 })

  // The latest notice tells how things stand: the display is kept awake during the call, and no
  // longer once its sound is lost.
  const held = () => app.person.notices.findLast(({ kind }) => kind === 'powerSaveBlocker')?.details
  expect(held()).toContain('prevent-display-sleep')
  // The capture has to come back after a screen is removed. Otto's tile is still marked from
  // before, so the next words are put down as his.
  capture.goDeaf()
  app.person.act('screen.remove')
  await expect.poll(capture.isCapturing, PATIENT).toBe(true)
  await capture.say('Is the cellar dry by then?', 2500)
  await line('maybe Otto Berg', 'Is the cellar dry')

  // The sentence has no end when the sound breaks off. What was heard up to then must still be in
  // the transcript.
  capture.begin('The first hundred could leave our')
  await sleep(500)
  capture.breakOff()
  await page.getByText('The sound of the call broke off.').waitFor(PATIENT)
  behave({ takesMs: 1000 })
  await page.getByText('your side only]').waitFor(PATIENT)
  // Given only after the mark for `your side only` has appeared, so that these words belong after
  // it.
  behave({ takesMs: 1000, said: ['Signe? Are you there?'] })
  await line('You', 'Signe? Are you there?')
  const all = await page.getByRole('list', { name: 'What has been said' }).innerText()
  // Checks the order of the three: the last words of the call, the mark, then the user going on
  // alone. The `s` lets `.` run across lines.
  expect(all).toMatch(/could leave our.*your side only.*Are you there/s)
  await main.picture('call-lost')
  expect(capture.isRunning()).toBe(false)
  expect(held()).not.toContain('prevent-display-sleep')
})

story('once the application is killed, nothing listens any more', async ({ app }) => {
  const { page } = await app.window()
  const phase = () => page.evaluate(async () => (await window.tavik.meeting.state()).phase)
  // A meeting may be left from before, and the new one is begun only once the state is `idle`.
  await page.evaluate(() => window.tavik.meeting.stop())
  await expect.poll(phase, PATIENT).toBe('idle')
  await page.evaluate(() => window.tavik.meeting.start({ mode: 'virtual', appId: 'meet', withOthers: true }))
  await expect.poll(capture.isCapturing, PATIENT).toBe(true)
  expect(capture.isRunning()).toBe(true)
  await app.kill()
  // Nothing in the test ends the capture after the kill; it has to stop as a consequence of it.
  await expect.poll(capture.isRunning).toBe(false)
})
