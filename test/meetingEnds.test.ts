/*
 * Ends meetings in other ways than by a plain stop: by killing the process, closing the window or
 * quitting, and with the vendor for the minutes changed on the way. The helpers `begin`, `say` and
 * `lines` call the page's `window.tavik.meeting` directly, so a story can place speech at exact
 * times while the microphone plays silence. What survives is checked in the meetings table, in the
 * sound files under the home and in the requests the vendors received. Some stories start the
 * application twice on the same home, because the second start has to find what the first one
 * left.
 */
import { copyFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import type { App } from './app.ts'
import { meetKaelo, talk } from './chief.ts'
import { copyApplication } from './copyApplication.ts'
import { signIn } from './signIn.ts'
import { microphone } from './sound.ts'
import { story } from './story.ts'
import { installTranscriber, speech } from './transcriber/index.ts'
import { startVendors } from './vendors/index.ts'

const { addresses, ollama, openai } = await startVendors()

/**
 * Signs in without meeting Kaelo, which is enough for the stories that just close or quit.
 */
async function enter(app: App) {
  const main = await app.window()
  await signIn(main)
  return main.page
}

type Page = Awaited<ReturnType<typeof enter>>

/**
 * Starts a meeting without the buttons and the question of consent. Its title is what the later
 * messages and questions name.
 */
const begin = (page: Page) => page.evaluate(() => window.tavik.meeting.start({ title: 'Plan' }))

/**
 * Hands over one piece of speech that lasts two seconds from `at`: with 5000 it covers 5000 to
 * 7000. The callback runs in the page and can't see variables from here, so the sound and the time
 * travel as arguments, and `as const` keeps their two types apart.
 */
const say = (page: Page, text: string, at = 1000) =>
  page.evaluate(([wav, start]) => window.tavik.meeting.segment(wav, start, start + 2000), [
    speech(text),
    at,
  ] as const)

const lines = (page: Page) =>
  page.evaluate(async () => (await window.tavik.meeting.lines()).map(({ line }) => line))

story(
  'what waits when a meeting is killed is still written down, and a model that refuses is asked again',
  async ({ home, start }) => {
    const { main, resources } = copyApplication(home)
    const { behave } = installTranscriber(resources, home.inside('.config/DuvevOV'))
    const env = { TMPDIR: home.path, DUVEVOV_SPEECH_MINUTE_MS: '3000' }
    // Kept in a variable because the second start must use the same home and the same settings.
    const options = { home, main, addresses, env, args: microphone('silence.wav') }
    const app = await start(options)
    const window = await app.window()
    await signIn(window)
    await meetKaelo(window)
    const { page } = window
    expect(await begin(page)).toEqual({ ok: true })
    // A transcriber that dies must not cost the sentence: its line is expected all the same.
    behave({ dies: true })
    await say(page, 'We move in May.')
    await expect.poll(() => lines(page)).toEqual(['We move in May.'])
    // A minute is far longer than the story waits, so the next two pieces still have no text when
    // the process is killed.
    behave({ takesMs: 60_000 })
    await say(page, 'Ada writes a letter.', 3000)
    await say(page, 'Bo pays.', 5000)
    const sounds = () => home.listing().filter(name => name.includes('tvk-meeting-seg-'))
    // The kill has to wait for the files, since the next start knows nothing but what is on disk.
    await expect.poll(sounds).toHaveLength(3)
    await app.kill()

    // The computer is so busy that the first try fails.
    behave({ takesMs: 4000 })
    const again = await (await start(options)).window()
    await signIn(again)
    await talk(again).getByText('Meeting "Plan" has no minutes.').waitFor()
    await talk(again).getByText('the last words before that may be missing').waitFor()
    await again.picture('meeting-without-minutes', { width: 960, height: 600 })
    // A refusal is no minutes. It is shown to the user in the model's own words, and the meeting
    // stays open for another try.
    ollama.next('I can’t help with that.')
    await again.page.getByRole('button', { name: 'Write the minutes' }).click()
    await talk(again).getByText('“I can’t help with that.”').waitFor()
    await again.picture('meeting-refused', { width: 1280, height: 800 })
    // A plain list is enough for minutes; the JSON block with tasks may be missing.
    ollama.next('- We move in May.')
    await again.click('app.openSettings')
    await again.click('settings.workspace')
    await again.picture('meetings-settings', { width: 960, height: 600 })
    await again.page.locator('[data-tvk-control^="settings.meeting-write."]').click()
    await again.page.locator('[data-tvk-control^="settings.meeting-open-minutes."]').waitFor()
    await again.page.keyboard.press('Escape')
    await talk(again).getByText('the minutes are ready').waitFor()
    // The first line had its text before the kill, the other two got theirs after the restart, and
    // the request holds all three in order.
    expect(JSON.stringify(ollama.asked.at(-1)?.body)).toMatch(/We move in May.*Ada writes a letter.*Bo pays/)
    // Once the minutes are written, no piece of sound is left behind.
    expect(sounds()).toEqual([])

    await again.page.reload()
    await signIn(again)
    await again.page.getByRole('button', { name: 'Open minutes' }).waitFor()
    // One message for the meeting: the earlier ones about missing minutes must not come back
    // beside it after the reload.
    expect(await talk(again).getByText('Meeting "Plan"').allTextContents()).toEqual([
      'Meeting "Plan" — the minutes are ready.',
    ])
    await again.picture('meeting-after-restart', { width: 960, height: 600 })
    // The killed meeting must not count as still running, or a new one couldn't begin.
    expect(await begin(again.page)).toEqual({ ok: true })
  },
)

story(
  'who closes the window in mid-sentence is asked about the meeting, and loses nothing of it',
  async ({ home, start }) => {
    const { main, resources } = copyApplication(home)
    // Keeps the transcriber busy beyond the end of the story, so the window closes with text still
    // outstanding.
    installTranscriber(resources, home.inside('.config/DuvevOV')).behave({ takesMs: 60_000 })
    const app = await start({ home, main, args: microphone('request.wav') })
    const page = await enter(app)
    await begin(page)
    await page.getByText('The text follows').waitFor({ timeout: 40_000 })
    const pieces = () => home.listing().filter(name => name.includes('tvk-meeting-seg-')).length
    const before = pieces()
    // The answer is laid down before the close, because the question comes up at once. 0 is the
    // index of the first button, which ends the recording.
    app.person.answer('dialog.showMessageBox', { response: 0 })
    // `void` keeps the call from waiting for a reply out of a window that is about to vanish.
    await page.evaluate(() => void window.tavik.window.close())
    expect(await app.ended).toBe(0)
    const questions = app.person.notices.filter(({ kind }) => kind === 'dialog.showMessageBox')
    expect(questions).toMatchObject([
      { details: { detail: expect.stringContaining('The recording of “Plan”') } },
    ])
    expect(home.query('SELECT status FROM meetings')).toEqual([{ status: 'aborted' }])
    // The sentence being spoken at the close is saved as a further piece, so there must be more
    // files than before.
    expect(pieces()).toBeGreaterThan(before)
  },
)

for (const platform of ['darwin', 'win32'] as const) {
  story(
    `as if on ${platform}, where DuvevOV goes on without its window, a recording ends with that only after a question`,
    async ({ home, start }) => {
      const { main, resources } = copyApplication(home)
      installTranscriber(resources, home.inside('.config/DuvevOV'))
      // Puts the transcriber there under both names, so that one setup serves both platforms.
      copyFileSync(join(resources, 'whisper-cli'), join(resources, 'whisper-cli.exe'))
      const options = { home, main, platform, env: { TMPDIR: home.path }, args: microphone('silence.wav') }
      // Picks the message boxes and takes out their details in one pass: an empty array drops a
      // notice.
      const questions = ({ person }: App) =>
        person.notices.flatMap(({ kind, details }) => (kind === 'dialog.showMessageBox' ? [details] : []))
      const meetings = () => home.query('SELECT status FROM meetings').map(({ status }) => status)

      const app = await start(options)
      const page = await enter(app)
      const close = () => page.evaluate(() => void window.tavik.window.close())
      await begin(page)
      // This time the box is really shown and clicked, so that more requests can arrive while it
      // is open.
      app.person.see('dialog.showMessageBox')
      await close()
      const box = await app.dialog()
      // A second close and a quit during the open question must not raise questions of their own;
      // the single entry expected below proves it.
      await close()
      app.person.act('app.quit')
      // Both have arrived before the answer.
      await page.evaluate(() => window.tavik.system.ping())
      await app.person.look()
      await box.getByRole('button', { name: 'Cancel' }).click()
      // A round trip gives the cancelled close time to be dealt with before the state is read.
      await page.evaluate(() => window.tavik.system.ping())
      expect(questions(app)).toMatchObject([{ message: 'End the recording of “Plan”?', cancelId: 1 }])
      expect(meetings()).toEqual(['recording'])
      app.person.answer('dialog.showMessageBox', { response: 0 })
      await close()
      // Closing the window ends the meeting as done while the program runs on, so it has to be
      // quit separately.
      await expect.poll(meetings).toEqual(['done'])
      await app.quit()

      const again = await start(options)
      await begin(await enter(again))
      again.person.answer('dialog.showMessageBox', { response: 0 })
      // Quitting asks a different question from closing, and asks it once, though both a recording
      // and the program end. This meeting is then aborted, not done.
      again.person.act('app.quit')
      expect(await again.ended).toBe(0)
      expect(questions(again)).toMatchObject([{ message: 'Quit DuvevOV while it is at work?' }])
      expect(meetings()).toEqual(['done', 'aborted'])
    },
  )
}

story(
  'a vendor added during a meeting gets of it only what its user gives to it by name',
  async ({ home, start }) => {
    const { main: program, resources } = copyApplication(home)
    installTranscriber(resources, home.inside('.config/DuvevOV'))
    const env = { TMPDIR: home.path }
    const app = await start({ home, main: program, addresses, env, args: microphone('silence.wav') })
    const main = await app.window()
    await signIn(main)
    await meetKaelo(main)
    const { page } = main
    const patient = { timeout: 40_000 }
    // Waits for the notice that says who will get the text, before consenting: this is the promise
    // the rest of the story holds the application to.
    const record = async (sends: string) => {
      await main.click('chief.meeting-start')
      await page.getByText(sends).waitFor(patient)
      await main.control('chief.meeting-consent').click(patient)
      await main.control('chief.meeting-stop').waitFor(patient)
      await say(page, 'We dismiss Bob.')
      await page.getByText('We dismiss Bob.').waitFor(patient)
    }
    // Relies on Ollama being the first provider in the list.
    const switchOffOllama = () =>
      page.evaluate(async () => {
        const [ollama] = await window.tavik.providers.list()
        await window.tavik.providers.update(ollama?.id ?? '', { enabled: false })
      })
    // Bob is named in the meeting and nowhere else, so his name in a request to OpenAI means that
    // the text has gone there.
    const isTold = () => JSON.stringify(openai.asked.map(({ body }) => body)).includes('Bob')

    await record('Nothing. Ollama writes the minutes on this computer.')
    await page.evaluate(() =>
      window.tavik.providers.add(
        { vendor: 'openai', name: 'OpenAI', type: 'cloud', defaultModel: 'gpt-4o', enabled: true },
        'key',
      ),
    )
    // OpenAI is now the one vendor left for the minutes, but the user agreed when nothing was to
    // leave the computer. The stop must therefore ask and not send.
    await switchOffOllama()
    await main.click('chief.meeting-stop')
    await talk(main).getByText('This was to stay on this computer').waitFor(patient)
    await talk(main).getByText('For the minutes, OpenAI gets the text.').waitFor()
    await main.picture('meeting-stays', { width: 960, height: 600 })

    // Has to be read before the click, which is what permits the sending.
    expect(isTold()).toBe(false)
    openai.always('- Said.')
    await page.getByRole('button', { name: 'Write the minutes' }).click()
    await talk(main).getByText('the minutes are ready').last().waitFor(patient)
    expect(isTold()).toBe(true)

    // Here OpenAI is named before the consent, so the minutes follow without a further question.
    await record('The text to OpenAI, for the minutes')
    await main.click('chief.meeting-stop')
    await talk(main).getByText('the minutes are ready').last().waitFor(patient)
  },
)
