/*
 * Takes the running application through a recorded meeting, once from consent to finished tasks
 * and once with a microphone that comes and goes. The vendors are started once and shared by both
 * stories, while each story copies the application into its own home. What is heard doesn't depend
 * on the sound played: `behave` sets the sentences the transcriber returns, and `ollama.next`
 * queues the model's replies, so both have to be set before the step that uses them. Results are
 * read from the page, the tasks table and the files on disk.
 */
import { expect } from 'vitest'
import type { App, Options } from './app.ts'
import { meetKaelo, say, talk } from './chief.ts'
import { copyApplication } from './copyApplication.ts'
import { hire } from './hire.ts'
import type { Home } from './home.ts'
import { signIn } from './signIn.ts'
import { microphone } from './sound.ts'
import { story } from './story.ts'
import { installTranscriber } from './transcriber/index.ts'
import { startVendors } from './vendors/index.ts'
import type { AppWindow } from './window.ts'

const { addresses, ollama } = await startVendors()

/**
 * For the slow waits, such as loading the detector or turning speech into text.
 */
const PATIENT = { timeout: 40_000 }

/**
 * The transcriber goes into the copy's resources, so the copy is made first, and both are in place
 * before the start. `behave` is handed back because the stories change what is heard while the
 * application runs.
 */
async function enter(home: Home, start: (options: Options) => Promise<App>) {
  const { main, resources } = copyApplication(home)
  const { behave } = installTranscriber(resources, home.inside('.config/DuvevOV'))
  const args = microphone('request.wav')
  const app = await start({ home, main, addresses, args, env: { TMPDIR: home.path } })
  const window = await app.window()
  await signIn(window)
  await meetKaelo(window)
  return { app, main: window, behave }
}

/**
 * Returns once the stop button is there, so whatever a story does next happens during a recording.
 * The title may be empty, as in the second story.
 */
async function record(main: AppWindow, title: string): Promise<void> {
  await main.click('chief.meeting-start')
  await main.type('chief.meeting-title', title)
  // The page stands still while it loads the detector for speech.
  await main.control('chief.meeting-consent').click(PATIENT)
  await main.control('chief.meeting-stop').waitFor(PATIENT)
}

/**
 * Text for the reader, then a fenced JSON block with the tasks. The items cover a complete one,
 * one without a time and one without a person. `suggestedTitle` differs from the title typed in,
 * so the finished meeting shows which of the two was taken.
 */
const MINUTES = `## Summary

- 200 lamps, in two deliveries.

\`\`\`json
${JSON.stringify({
  actionItems: [
    { what: 'Send the written offer', who: 'Signe', when: 'Friday noon' },
    { what: 'Add the spare parts to the product text', who: 'Otto', when: null },
    { what: 'Compare the price with other makers', who: null, when: 'this week' },
  ],
  suggestedTitle: '200 lamps in two deliveries',
})}
\`\`\``

story(
  'a meeting is read along, ends in mid-sentence, and agents do what was agreed',
  async ({ home, start }) => {
    const { app, main, behave } = await enter(home, start)
    const { page } = main
    await hire(main, { Otto: 'autonomous' })
    // Hiring an autonomous agent makes the user prove who they are, hence the second sign-in.
    await main.waitForControl('authRing.authenticate')
    await signIn(main)
    // The last piece breaks off: it is the sentence still running when the meeting is stopped.
    behave({ said: ['We take 200 lamps.', 'In two deliveries.', 'And if one breaks?', 'Then you'] })

    await main.click('chief.meeting-start')
    await main.waitForControl('chief.meeting-consent')
    await main.picture('meeting-start')
    // Turning away from the question of consent must leave no meeting behind.
    await page.keyboard.press('Escape')
    expect(await page.evaluate(() => window.tavik.meeting.list())).toEqual([])

    await record(main, 'Lamp supplier')
    await page.getByText('We take 200 lamps.').waitFor(PATIENT)
    await main.show('events')
    await page.keyboard.press('Escape')
    await main.picture('meeting', { width: 960, height: 600 })
    app.person.act('powerMonitor.resume')
    await page.getByText('The computer was asleep. Is the meeting over?').waitFor()
    const notices = app.person.notices.filter(({ kind }) => kind === 'notification.show')
    // toMatchObject also compares the length of an array, so this fails if a second notification
    // was shown.
    expect(notices).toMatchObject([{ details: { title: '“Lamp supplier” is still being recorded' } }])
    await main.picture('meeting-woken', { width: 960, height: 600 })
    await main.click('chief.meeting-goes-on')
    await main.control('chief.meeting-over').waitFor({ state: 'detached' })

    // After the page is loaded again it goes on recording, and what was just being said isn't lost.
    await page.getByText('The text follows').waitFor(PATIENT)
    // The notice awaited just before means that some speech has no text yet, so the reload falls
    // into the middle of that work.
    await page.reload()
    await signIn(main)
    await page.getByText('In two deliveries.').waitFor(PATIENT)
    await page.getByText('And if one breaks?').waitFor(PATIENT)
    await page.getByText('The text follows').waitFor(PATIENT)
    // Forgets the requests made so far, so that the match below sees just those that follow the
    // stop. The reply is queued before the click because the click sets off the request.
    ollama.asked.length = 0
    ollama.next(MINUTES)
    await main.click('chief.meeting-stop')

    await talk(main).getByText('Meeting "200 lamps in two deliveries"').waitFor(PATIENT)
    // The pieces must appear in the order they were said. JSON.stringify writes line breaks as
    // escapes, so `.*` can reach across them.
    expect(JSON.stringify(ollama.asked.map(({ body }) => body))).toMatch(
      /We take 200 lamps.*In two.*And if one breaks.*Then you/,
    )
    const items = page.getByRole('checkbox')
    // No task is chosen for the user.
    expect(await items.evaluateAll(all => all.map(item => (item as HTMLInputElement).checked))).toEqual([
      false,
      false,
      false,
    ])
    // Ticks Otto's item and the one that belongs to nobody, and leaves Signe's. That makes two
    // tasks: Otto does his own, and the one with `who: null` falls to Kaelo, as the query below
    // shows.
    await items.nth(1).click()
    await items.nth(2).click()
    await main.picture('meeting-done', { width: 1280, height: 800 })
    ollama.next('The text has them.', 'They cost more.')
    await page.getByRole('button', { name: 'Start 2 tasks' }).click()
    await talk(main).getByText('You have started 2 tasks.').waitFor()
    const tasks = () => home.query('SELECT agent_name, status FROM tasks ORDER BY agent_name')
    await expect.poll(tasks, PATIENT).toEqual([
      { agent_name: 'Kaelo', status: 'done' },
      { agent_name: 'Otto', status: 'done' },
    ])

    // What was said since is in sight when the conversation opens again, and not the meeting above it.
    ollama.next({ text: Array.from({ length: 40 }, (_, index) => `Line ${index}.\n\n`) })
    await say(main, 'Write a lot')
    await talk(main).getByText('Line 39.').waitFor()
    await page.reload()
    await signIn(main)
    await talk(main).getByRole('button', { name: 'Open minutes' }).waitFor()
    // The position is read once and not polled, so scrolling gets a moment to settle.
    await page.waitForTimeout(500)
    // If the conversation opened at the meeting, the last of the forty paragraphs would lie
    // further down. A line that isn't there gives undefined, which fails the comparison too.
    expect((await talk(main).getByText('Line 39.').boundingBox())?.y).toBeLessThan(800)

    await main.click('app.openSettings')
    await main.click('settings.workspace')
    // The rest of the control's name varies, so the beginning has to do. The click fails if more
    // than one meeting matches.
    await page.locator('[data-tvk-control^="settings.meeting-delete."]').click()
    await main.click('settings.workspace-question.confirm')
    await page.getByText('No meetings recorded yet.').waitFor()
    expect(home.listing('DuvevOV/workspace/meetings')).toEqual([])
  },
)

story(
  'without a microphone no meeting begins, and one that goes away is waited for',
  async ({ home, start }) => {
    const { main, behave } = await enter(home, start)
    const { page } = main
    behave({ said: ['Can you hear me?'] })
    // The browser's own test microphone can't be unplugged, so this one can.
    const plug = await page.evaluateHandle(() => {
      const { mediaDevices } = navigator
      // Without bind the saved function would lose its `mediaDevices` and throw when called.
      const open = mediaDevices.getUserMedia.bind(mediaDevices)
      // Null means unplugged, which is how the story begins. An array means plugged in and holds
      // the streams handed out since, so that they can be ended later.
      let streams: MediaStream[] | null = null
      mediaDevices.getUserMedia = async wish => {
        if (!streams) throw new DOMException('Requested device not found', 'NotFoundError')
        const stream = await open(wish)
        streams.push(stream)
        return stream
      }
      return (isIn: boolean) => {
        // A track that a script stops doesn't fire `ended`, so the event is sent by hand to tell
        // the application that the device has gone.
        for (const track of streams?.flatMap(stream => stream.getTracks()) ?? [])
          track.dispatchEvent(new Event('ended'))
        streams = isIn ? [] : null
      }
    })
    // The handle points to a function inside the page, so a reload would make it useless.
    const plugIn = (isIn: boolean) => plug.evaluate((change, next) => change(next), isIn)

    await main.click('chief.meeting-start')
    // `record` can't be used here, as it waits for a stop button that must not come.
    await main.click('chief.meeting-consent')
    await page.getByText('There is no microphone.').waitFor(PATIENT)
    expect(await page.evaluate(() => window.tavik.meeting.list())).toEqual([])
    await page.keyboard.press('Escape')

    await plugIn(true)
    await record(main, '')
    await page.getByText('Can you hear me?').waitFor(PATIENT)
    await plugIn(false)
    const isDeaf = page.getByRole('banner').getByText('There is no microphone')
    await isDeaf.waitFor(PATIENT)
    await main.picture('meeting-deaf')
    await plugIn(true)
    await isDeaf.waitFor({ state: 'detached', ...PATIENT })
    behave({ said: ['And now?'] })
    await page.getByText('And now?').waitFor(PATIENT)
    await main.click('chief.meeting-stop')
    // The gap is written as a span, such as 00:00:12–00:00:20, and the pattern accepts times below
    // ten minutes.
    await talk(main)
      .getByText(/There was no microphone at 00:0\d:\d\d–00:0\d:\d\d\./)
      .waitFor(PATIENT)
  },
)
