/*
 * Runs the application against vendors of its own and checks how it listens and speaks. A story
 * first scripts the answers: `ollama.next` gives what the model replies, `serveTranscripts` what
 * speech turns into, and `serveVoices` the voices that can read aloud. It then works the controls
 * as a user would, and judges the result by what the window shows and by the requests kept in
 * `asked`. The vendors are shared by the stories, so one that counts uploads empties that list
 * first. Sound comes from a recording named at the start or, after `openRoom`, from files played
 * when the story wants them.
 */
import { expect } from 'vitest'
import type { App, Options } from './app.ts'
import { action, meetKaelo, say, talk } from './chief.ts'
import { microphone, openRoom } from './sound.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import { serveTranscripts, serveVoices } from './vendors/speech.ts'
import type { AppWindow } from './window.ts'

const vendors = await startVendors()
const { addresses, ollama, openai, elevenlabs } = vendors
const story = storyWith(() => ({ addresses }))

/**
 * Requests without a text, such as those that aren't for speech, add nothing. What remains is the
 * list of sentences in the order in which they were asked for.
 */
const spoken = () => elevenlabs.asked.flatMap(({ body }) => body?.text ?? [])

/** Connects a voice, and leaves the settings open at the Sound tab. */
async function connectVoice(main: AppWindow): Promise<void> {
  // The voices have to be served before the key is entered, as the page only says that it is
  // connected once the vendor has answered.
  serveVoices(elevenlabs, { voices: ['Ada', 'Bo'] })
  await main.click('app.openSettings')
  await main.click('settings.connections')
  await main.click('settings.toggle-show-voice-connect')
  await main.type('settings.eleven-labs-api-key', 'key')
  await main.page.keyboard.press('Enter')
  await main.page.getByText('✓ connected').waitFor()
  await main.click('settings.sound')
}

/**
 * Goes through the window's own interface and not through the settings, so it works whether they
 * are open or not. Stories that need the message about a missing provider must call it later.
 */
const addOpenAI = ({ page }: AppWindow) =>
  page.evaluate(() =>
    window.tavik.providers.add(
      { vendor: 'openai', name: 'OpenAI', type: 'cloud', defaultModel: '', enabled: true },
      'key',
    ),
  )

/**
 * Counts only requests for audio, so that other requests to the same vendor don't disturb the
 * numbers that stories expect.
 */
const uploads = () => openai.asked.filter(({ path }) => path.includes('audio'))

const pressShortcut = ({ person }: App) =>
  person.act('globalShortcut.press', { accelerator: 'CommandOrControl+Shift+Space' })

/**
 * The length decides what the press means: 50 milliseconds count as a click and bring a hint to
 * hold the button, while 2000 or more leave time for something to be said.
 */
async function hold(main: AppWindow, milliseconds: number): Promise<void> {
  await main.control('chief.talk').hover()
  await main.page.mouse.down()
  await main.page.waitForTimeout(milliseconds)
  await main.page.mouse.up()
}

/** Opens an application with a voice for conversations. `switches` are pressed in its settings. */
async function enterConversational(
  start: (options: Options) => Promise<App>,
  ...switches: readonly string[]
): Promise<AppWindow> {
  // Takes `start` and not a window, because the recording that the microphone plays has to be
  // chosen when the application starts.
  const main = await (await start({ addresses, args: microphone('request.wav') })).window()
  await meetKaelo(main)
  await addOpenAI(main)
  await connectVoice(main)
  // Relies on `connectVoice` having left the settings open at the Sound tab. The switches come
  // after the mode and before the settings close, since they can't be reached later.
  for (const each of ['settings.voice-mode.conversational', ...switches, 'settings.close'])
    await main.click(each)
  return main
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

  // The reply holds two traps for splitting it into sentences: the point in "3.50" must not end
  // one, and the backticks around "Done" must not be read aloud. Three requests are therefore
  // expected, the last of them "Done." without its marks.
  ollama.next('Good morning. It costs 3.50 now. `Done`.')
  await say(main, 'Good morning')
  await talk(main).getByText('It costs').waitFor()
  await expect.poll(spoken).toEqual(['Good morning.', 'It costs 3.50 now.', 'Done.'])
  // The voice chosen in the settings has to reach the vendor. "Bo" was picked, so the path ends in
  // "bo" and not in the first voice, "Ada".
  expect(elevenlabs.asked.at(-1)?.path).toBe('/v1/text-to-speech/bo')
  // The sound takes three seconds, and goes on after the text is complete.
  const stop = main.control('chief.stop')
  await stop.waitFor()
  await stop.waitFor({ state: 'detached' })

  // Both ways to silence a reply get the same round. The list is emptied each time, or "Twelve."
  // from the first round would satisfy the wait in the second before anything new was asked for.
  for (const silence of [() => main.click('chief.stop'), () => main.page.keyboard.press('Escape')]) {
    elevenlabs.asked.length = 0
    ollama.next('One. Two. Three. Four. Five. Six. Seven. Eight. Nine. Ten. Eleven. Twelve.')
    await say(main, 'Count')
    await stop.waitFor()
    // Once the last sentence has been asked for, the text is complete. What the button or Escape
    // ends after that is the sound alone.
    await expect.poll(spoken).toContain('Twelve.')
    await silence()
    await stop.waitFor({ state: 'detached', timeout: 5000 })
  }

  // The vendor now wants another key than the one that `connectVoice` has typed. The reply still
  // arrives as text, and a notice says why it isn't heard.
  serveVoices(elevenlabs, { voices: ['Bo'], key: 'another' })
  ollama.next('You can read this.')
  await say(main, 'And now?')
  await main.page.getByText('This reply could not be read aloud. ElevenLabs').waitFor()
})

story('who holds the button is heard, and answered aloud', async ({ start }) => {
  const app = await start({ addresses, args: microphone('request.wav') })
  const main = await app.window()
  await meetKaelo(main)
  await connectVoice(main)
  await main.click('settings.voice-mode.ptt')
  await main.click('settings.close')
  const open = main.control('chief.mic-off')

  // This has to come before OpenAI is added, since only then is there nobody to turn speech into
  // text.
  await hold(main, 300)
  await main.page.getByText('No speech-to-text provider is configured.').waitFor()
  await addOpenAI(main)
  await hold(main, 50)
  await main.page.getByText('Hold the button while you speak').waitFor()

  serveTranscripts(openai, 'Create a project named Lamps.')
  // One spoken sentence leads to two replies. The first carries the action, and the second follows
  // when the action has been done, so hearing "The project is there." shows that the whole chain
  // has run.
  ollama.next(`I create it. ${action('project.create', { name: 'Lamps' })}`, 'The project is there.')
  await main.control('chief.talk').hover()
  await main.page.mouse.down()
  await open.waitFor()
  await main.picture('voice-recording', { width: 960, height: 600 })
  await main.page.waitForTimeout(3000)
  await main.page.mouse.up()
  await open.waitFor({ state: 'detached' })
  // Loading the detector for speech takes a while.
  await talk(main).getByText('Create a project named Lamps.').waitFor({ timeout: 60_000 })
  await expect.poll(spoken).toContain('The project is there.')

  // The user says "yes", but that doesn't answer the question, which needs a click.
  serveTranscripts(openai, 'Delete it.', 'Yes.')
  ollama.next(action('project.delete', { project: 'Lamps' }), 'Please press the button.')
  await hold(main, 3000)
  await main.page.getByLabel('Proposal: Delete a project').waitFor()
  await hold(main, 3000)
  await talk(main).getByText('Please press the button.').waitFor()
  // Asks the database and not the window. The project must still be there with `archived` at 0,
  // which proves that the spoken "Yes." has neither deleted nor archived it.
  expect(app.home.query('SELECT name, archived FROM projects')).toEqual([{ name: 'Lamps', archived: 0 }])

  const entries = talk(main).locator('> li')
  // Taken before the attempts that come to nothing. Two recordings that are closed, one answer
  // that can't be read and two stopped requests follow, and the last line of the story expects the
  // same number of entries.
  const before = await entries.count()
  for (const close of [() => main.click('chief.mic-off'), () => main.page.keyboard.press('Escape')]) {
    // The space bar holds the button here, so the focus has to be on it. The key is released only
    // after the microphone has closed, and that late release must not send anything or open it
    // again.
    await main.control('chief.talk').focus()
    await main.page.keyboard.down(' ')
    await open.waitFor()
    await main.page.waitForTimeout(500)
    await close()
    await open.waitFor({ state: 'detached' })
    await main.page.keyboard.up(' ')
  }
  serveTranscripts(openai, new Response('<html>Bad gateway</html>'))
  await hold(main, 2000)
  await main.page.getByText("sent an answer that can't be read").waitFor()
  // The user can stop even if the service never answers.
  openai.on('/audio/transcriptions', () => new Promise(() => {}))
  for (const stop of [() => main.click('chief.stop'), () => main.page.keyboard.press('Escape')]) {
    await hold(main, 2000)
    // The button to stop shows that the recording is over and its text is awaited. Pressing
    // earlier would test the end of a recording instead.
    await main.waitForControl('chief.stop')
    await stop()
    await main.control('chief.stop').waitFor({ state: 'detached' })
  }
  expect(await entries.count()).toBe(before)
})

story('voice stays on over a restart, and nothing is sent when nobody speaks', async ({ home, start }) => {
  // Both starts share `home`, which is how the setting gets from one to the other. The first
  // application is killed and not closed, so the setting must have been stored by then.
  const before = await start({ home, addresses })
  const first = await before.window()
  await meetKaelo(first)
  await addOpenAI(first)
  await first.page.evaluate(() => window.tavik.voice.setConfig({ voiceMode: 'conversational' }))
  await before.kill()

  const app = await start({ home, addresses, args: microphone('silence.wav') })
  const main = await app.window()
  await main.waitForControl('chief.talk')
  // The mode has survived, which the button shows, but a conversation must not open by itself: the
  // user would be heard without having asked for it.
  expect(await main.page.evaluate(() => window.tavik.conversation.phase())).toBe('closed')
  await main.page.evaluate(() => window.tavik.voice.setConfig({ voiceMode: 'ptt' }))
  // From here on no upload is allowed. The check at the end covers both the held button and the
  // shortcut.
  openai.asked.length = 0
  await hold(main, 2000)
  const silence = main.page.getByText('No speech was heard, so nothing was sent.')
  await silence.waitFor()
  // Nobody can notice when the shortcut is released.
  pressShortcut(app)
  // The shortcut opens the microphone like the button does, but there is no release to end the
  // recording. It has to end by itself when nobody speaks, so the control is gone again once the
  // notice is there.
  await main.control('chief.mic-off').waitFor()
  await silence.waitFor()
  expect(await main.control('chief.mic-off').count()).toBe(0)
  expect(uploads()).toEqual([])

  // This story never calls `connectVoice`, so reading aloud is switched on with nobody to do it.
  // The user has to be told that, and not just hear nothing.
  await main.page.evaluate(() => window.tavik.voice.setConfig({ speakAllReplies: true }))
  ollama.next('Yes.')
  await say(main, 'Are you there?')
  await main.page.getByText('no voice is connected').waitFor()
})

story('what is cancelled is never sent, and what has failed can be sent again', async ({ start }) => {
  const app = await start({ addresses, args: microphone('request.wav') })
  const main = await app.window()
  await meetKaelo(main)
  await addOpenAI(main)
  await main.page.evaluate(() => window.tavik.voice.setConfig({ voiceMode: 'conversational' }))
  const phase = () => main.page.evaluate(() => window.tavik.conversation.phase())
  const open = main.control('chief.mic-off')
  openai.asked.length = 0

  // The service never answers, so a request stays under way until the user ends it. That keeps the
  // moments to be tested from passing by chance.
  openai.on('/audio/transcriptions', () => new Promise(() => {}))
  await main.click('chief.talk')
  await expect.poll(uploads, { timeout: 30_000 }).toHaveLength(1)
  await main.click('chief.stop')
  // Stopping gives up what was said, but not the conversation. It is open again and hears the next
  // sentence, which makes the second upload.
  await expect.poll(phase).toBe('open')

  // The user says the second thing while the first is still being turned into text.
  await expect.poll(uploads, { timeout: 30_000 }).toHaveLength(2)
  // The phases are awaited in this order to catch a third thing being said while the second upload
  // is unanswered. The microphone is closed just then, with speech both sent and not yet sent.
  await expect.poll(phase).toBe('capturing')
  await expect.poll(phase).toBe('thinking')
  await open.click()
  await open.waitFor({ state: 'detached' })
  await hold(main, 2000)
  await main.page.keyboard.press('Escape')
  // An upload that shouldn't happen can only be ruled out by waiting for it. Two remain: the one
  // that was stopped and the one under way when the microphone closed.
  await main.page.waitForTimeout(3000)
  expect(uploads()).toHaveLength(2)

  // The story decides when the service fails. It first lets the notice about the long wait appear,
  // and only then hands over the answer that can't be read.
  const failure = Promise.withResolvers<Response>()
  openai.on('/audio/transcriptions', () => failure.promise)
  pressShortcut(app)
  await open.waitFor()
  await open.waitFor({ state: 'detached' })
  await main.page.getByText('It takes long to turn what you said into text.').waitFor()
  failure.resolve(new Response('<html>Bad gateway</html>'))
  await main.page.getByText("sent an answer that can't be read").waitFor()
  serveTranscripts(openai, 'Buy a lamp.')
  // Sends the recording that was kept, without anything being said again. The button must vanish
  // afterwards, or the same words could be sent twice.
  await main.click('chief.send-speech')
  await talk(main).getByText('Buy a lamp.').waitFor()
  expect(await main.control('chief.send-speech').count()).toBe(0)
})

story('what is said belongs where it was begun, also when it is sent later', async ({ start }) => {
  const app = await start({ addresses, args: microphone('request.wav') })
  const main = await app.window()
  await meetKaelo(main)
  await addOpenAI(main)
  await connectVoice(main)
  for (const each of ['settings.voice-mode.ptt', 'settings.close']) await main.click(each)

  // A click right after the words have been said doesn't keep the answer from being heard.
  serveTranscripts(openai, 'Good morning.')
  ollama.next('Good morning to you.')
  await hold(main, 2000)
  // The short press comes while the first recording may still be on its way. It must count neither
  // as a new recording nor as a wish for silence.
  await hold(main, 50)
  await expect.poll(spoken, { timeout: 60_000 }).toContain('Good morning to you.')
  await main.control('chief.stop').waitFor({ state: 'detached' })

  serveTranscripts(openai, new Response('<html>Bad gateway</html>'))
  await hold(main, 2000)
  // The speech is now kept, and belongs to the conversation in which it was said. The next steps
  // open another one and close the tab of the first, so that sending it later can't simply use the
  // one on the screen.
  await main.control('chief.send-speech').waitFor()
  await main.page.keyboard.press('Escape')
  await main.click('chief.new-conversation')
  await main.click('chief.tab.close.t0')
  serveTranscripts(openai, 'Buy a lamp.')
  ollama.next('I buy it.')
  await main.click('chief.send-speech')
  /** What the user has said, conversation by conversation. */
  const told = () =>
    app.home
      .query(
        "SELECT group_concat(content) AS said FROM chief_conversations WHERE role = 'user' GROUP BY session_id ORDER BY min(created_at)",
      )
      .map(({ said }) => said)
  // There is one text for each conversation, with what the user said joined by commas. A single
  // entry "Good morning.,Buy a lamp." means that the late words went to the first conversation,
  // though its tab is closed. In the wrong place they would make a second entry.
  await expect.poll(told).toEqual(['Good morning.,Buy a lamp.'])
  ollama.next('Hello.')
  await say(main, 'Hello')

  await main.page.evaluate(() => window.tavik.voice.setConfig({ voiceMode: 'conversational' }))
  const understood = Promise.withResolvers<Response>()
  openai.asked.length = 0
  openai.on('/audio/transcriptions', () => understood.promise)
  await main.click('chief.talk')
  await expect.poll(uploads, { timeout: 30_000 }).toHaveLength(1)
  // The conversation changes between the upload and its text. "Delete the draft." must still join
  // "Hello", where it was said. If it went to the new conversation, the list would have three
  // entries and not two.
  await main.click('chief.new-conversation')
  ollama.next('It is deleted.')
  understood.resolve(Response.json({ text: 'Delete the draft.' }))
  await expect.poll(told).toEqual(['Good morning.,Buy a lamp.', 'Hello,Delete the draft.'])
})

story('a service that fails cuts nobody off in the middle of a sentence', async ({ start }) => {
  const main = await (await start({ addresses, args: microphone('request.wav') })).window()
  await meetKaelo(main)
  await addOpenAI(main)
  await main.page.evaluate(() => window.tavik.voice.setConfig({ voiceMode: 'conversational' }))
  const phase = () => main.page.evaluate(() => window.tavik.conversation.phase())
  // Makes a new answer at each call, because the body of a `Response` can be read only once.
  const down = () => Response.json({ error: { message: 'Down.' } }, { status: 500 })

  const first = Promise.withResolvers<Response>()
  openai.asked.length = 0
  openai.on('/audio/transcriptions', () => first.promise)
  await main.click('chief.talk')
  await expect.poll(uploads, { timeout: 30_000 }).toHaveLength(1)
  // The service must fail while the user is already saying the next piece. If it failed earlier,
  // there would be no sentence to cut off.
  await expect.poll(phase, { timeout: 30_000 }).toBe('capturing')
  // The recording is played over and over, so more uploads follow the two that matter. They get an
  // empty text, which must add nothing to the message.
  serveTranscripts(
    openai,
    'Delete the old list,',
    'but keep all customers from Bergen.',
    ...Array(20).fill(''),
  )
  ollama.next('I keep them.')
  // The failed piece isn't lost: "Delete the old list," only arrives with a later request. Both
  // pieces have to form one message, since the first alone would have the model delete everything.
  first.resolve(down())
  await talk(main).getByText('Delete the old list, but keep all customers from Bergen.').waitFor()

  // The service has failed for good. The user's next sentence is kept, and all pieces of it are one message.
  await talk(main).getByText('I keep them.').waitFor()
  // One piece is understood and those after it fail, so the application gives up and closes the
  // conversation. What was said by then is kept for the button to send.
  serveTranscripts(openai, 'Buy a lamp', ...Array.from({ length: 20 }, down))
  await expect.poll(phase, { timeout: 30_000 }).toBe('closed')
  await main.picture('voice-unsent')
  // Several pieces may have been kept, so there are enough answers for them. The button goes away
  // when nothing is left to send.
  serveTranscripts(openai, ...Array(5).fill('and a chair'))
  await main.click('chief.send-speech')
  await main.control('chief.send-speech').waitFor({ state: 'detached' })
})

story('what is said while Kaelo thinks is answered next', async ({ start }) => {
  const main = await enterConversational(start)
  const field = main.control('chief.input')

  // The microphone plays the recording again while the slow answer is being written. That has no complete sentence for
  // ten seconds.
  serveTranscripts(openai, 'Which lamp fits into my room?', 'And which one is red?', ...Array(20).fill(''))
  ollama.next(
    { text: 'The best one for such a small room may be the lamp of the harbour.', rate: 1 },
    'It will be red.',
  )
  await main.click('chief.talk')
  // The second answer is heard although its question came while the first was still being written.
  // Other sentences may be read too, so the list only has to contain this one.
  await expect.poll(spoken, { timeout: 60_000 }).toEqual(expect.arrayContaining(['It will be red.']))
  await expect.poll(() => field.getAttribute('placeholder')).toBe('Kaelo speaks …')
  // The question must also have reached the model, as the last message of the last request.
  // Hearing the scripted reply alone wouldn't prove that.
  expect(ollama.asked.at(-1)?.body.messages.at(-1).content).toContain('And which one is red?')
})

story('“Stop!” silences Kaelo, also where nothing else interrupts it', async ({ start }) => {
  const main = await enterConversational(start)

  // Sixty sentences take far longer to read than the story waits, so the reading can't just have
  // run out when it ends.
  const sentences = Array.from({ length: 60 }, (_, index) => `Lamp number ${index} is lit.`)
  serveTranscripts(openai, 'Tell me of all lamps.', 'And the first one?', 'Stop!', ...Array(20).fill(''))
  ollama.next(sentences.join(' '))
  elevenlabs.asked.length = 0
  await main.click('chief.talk')
  const stop = main.control('chief.stop')
  // Wait until the reading is well under way. After that nothing is pressed, so the button to stop
  // can only disappear because of what is said.
  await expect.poll(() => spoken().length, { timeout: 60_000 }).toBeGreaterThan(3)
  await stop.waitFor({ state: 'detached' })
  // Without the switch for interrupting, a question asked during the reading is passed over, and
  // only "Stop!" has an effect.
  expect(await talk(main).getByText('And the first one?').count()).toBe(0)
  await talk(main).getByText('Stopped: reading aloud.').waitFor()
})

story('a conversation needs no hands, and a long answer can be cut short', async ({ start }) => {
  const main = await enterConversational(start, 'settings.barge-in')

  const open = main.control('chief.mic-off')
  const sentences = Array.from({ length: 60 }, (_, index) => `Lamp number ${index} is lit.`)
  // The second text is empty, as for a noise, and must not interrupt the answer. The question
  // after it does, and "Stop!" then ends the second answer.
  serveTranscripts(openai, 'Tell me of all lamps.', '', 'And the first one?', 'Stop!', ...Array(20).fill(''))
  // The second answer begins with "It is lit.", which doesn't occur as a sentence in the first:
  // that one has "Lamp number 0 is lit." and so on. Hearing it shows that the new answer is being
  // read.
  ollama.next(sentences.join(' '), `It is lit. ${sentences.join(' ')}`)
  await main.click('chief.talk')
  await open.waitFor()
  // Loading the detector for speech takes a while.
  await talk(main).getByText('Tell me of all lamps.').waitFor({ timeout: 60_000 })
  await main.picture('voice-conversation')
  // The microphone plays the recording again during the answer, which would take a minute.
  await talk(main).getByText('And the first one?').waitFor({ timeout: 40_000 })
  await expect.poll(spoken).toContain('It is lit.')
  // The new answer is heard at once, and not after the rest of the long one. "Stop!" ends it, and gets no answer.
  await main.control('chief.stop').waitFor({ state: 'detached' })
  expect(await talk(main).getByText('Stop!').count()).toBe(0)

  await main.page.keyboard.press('Escape')
  await open.waitFor({ state: 'detached' })
  await main.control('chief.stop').waitFor({ state: 'detached' })
  expect(await main.page.evaluate(() => window.tavik.conversation.phase())).toBe('closed')
})

/** What the system has notified the user of. */
const notified = ({ person }: App) =>
  person.notices.flatMap(({ kind, details }) => (kind === 'notification.show' ? [details] : []))

story('“Hey Kaelo” opens a conversation, and the news doesn’t', async ({ start }) => {
  // `enterConversational` returns only the window. The application is kept here as well, because
  // the notices of the system are read from it at the end.
  const apps: App[] = []
  const main = await enterConversational(async options => {
    apps.push(await start(options))
    return apps[0] as App
  })
  // In this story `say` plays sound files into the microphone. It hides the imported function of
  // that name, which types a message.
  const say = await openRoom(main)
  const phase = () => main.page.evaluate(() => window.tavik.conversation.phase())
  const waits = main.page.getByText('Waits for “Hey Kaelo”')

  await main.click('chief.arm-wake')
  await waits.waitFor({ timeout: 60_000 })
  await say('news.mp3')
  expect(await phase()).toBe('closed')
  // When a headset is switched off, the computer's own microphone takes its place.
  await say.unplug({ hasOther: true })
  await waits.waitFor({ state: 'detached' })
  await waits.waitFor({ timeout: 60_000 })

  serveTranscripts(openai, 'Never tell Anna of the lamps.')
  ollama.next('I never will.')
  openai.asked.length = 0
  await say('wish.mp3')
  await talk(main).getByText('Never tell Anna of the lamps.').waitFor()
  // The wish takes 1.5 seconds, and begins right after the phrase.
  expect(uploads().map(({ body }) => spokenMs(body) > 1400)).toEqual([true])
  await expect.poll(phase, { timeout: 60_000 }).toBe('closed')

  // Whoever holds the button is heard there alone, also if they say the phrase from habit.
  await waits.waitFor({ timeout: 60_000 })
  serveTranscripts(openai, 'Hey Kaelo, never tell Bob.')
  ollama.next('Not him, either.')
  openai.asked.length = 0
  await main.control('chief.talk').hover()
  await main.page.mouse.down()
  await say('wish.mp3')
  // The phrase is in the sound, but the button is held, so no conversation may open beside the
  // recording. The single upload below confirms that the words were sent once.
  expect(await phase()).toBe('closed')
  await main.page.mouse.up()
  await talk(main).getByText('Not him, either.').waitFor()
  expect(uploads()).toHaveLength(1)

  openai.asked.length = 0
  // Only the phrase is said, and no wish. The conversation opens, waits, and closes again without
  // sending the phrase itself.
  await say('phrase.wav')
  expect(await phase()).toBe('open')
  await expect.poll(phase, { timeout: 60_000 }).toBe('closed')
  expect(uploads()).toEqual([])

  await waits.waitFor({ timeout: 60_000 })
  await say.unplug({ hasOther: false })
  const body = 'There is no microphone. Connect one, then try again.'
  // Exactly one notice is expected in the whole story. The headset that was replaced by another
  // microphone must therefore have caused none.
  await expect
    .poll(() => apps.flatMap(notified), { timeout: 20_000 })
    .toEqual([expect.objectContaining({ title: '“Hey Kaelo” is off', body })])
})

story('who closes the main window is told that nobody hears “Hey Kaelo” now', async ({ start }) => {
  const app = await start({ platform: 'darwin' })
  const { page } = await app.window()
  await page.evaluate(async () => {
    await window.tavik.voice.setConfig({ voiceMode: 'conversational' })
    await window.tavik.wake.arm()
    void window.tavik.window.close()
  })
  const body = expect.stringMatching(/^Kaelo hears it only while the main window is open\./)
  // The list must hold this one notice and no other. Only the beginning of its text is compared,
  // so the rest may change.
  await expect.poll(() => notified(app)).toEqual([expect.objectContaining({ body })])
})

story('with a soft radio, a wish is answered, and the conversation ends by itself', async ({ start }) => {
  const app = await start({ addresses, args: microphone('request.wav') })
  // The application is started before, as the shortcut needs it later. The options that
  // `enterConversational` passes are ignored here, so the start above has to name the addresses
  // and the microphone itself.
  const main = await enterConversational(async () => app)
  const say = await openRoom(main, { radio: 'news.mp3' })
  const phase = () => main.page.evaluate(() => window.tavik.conversation.phase())

  // What follows the wish is the radio, should it be sent at all. It must not keep the
  // conversation open, which has to close within 40 seconds while the radio plays on.
  serveTranscripts(openai, 'Call Anna.', ...Array(20).fill('It is eight o’clock.'))
  ollama.next('Which Anna?')
  await main.click('chief.talk')
  await main.page.getByText('Listening').waitFor({ timeout: 60_000 })
  await say('call.mp3')
  await talk(main).getByText('Which Anna?').waitFor()
  await expect.poll(phase, { timeout: 40_000 }).toBe('closed')

  ollama.next('The red one.')
  await main.click('chief.talk')
  await main.page.getByText('Listening').waitFor()
  await say('request.wav')
  await talk(main).getByText('The red one.').waitFor()
  await expect.poll(phase, { timeout: 40_000 }).toBe('closed')

  ollama.next('The blue one.')
  pressShortcut(app)
  await main.control('chief.mic-off').waitFor()
  // Nobody speaks in the very moment in which it opens, when a pause isn't noticed yet.
  await say('silence.wav', 'call.mp3')
  await talk(main).getByText('The blue one.').waitFor({ timeout: 40_000 })
})

story('who loses the microphone is only told to say again what hasn’t arrived', async ({ start }) => {
  const main = await enterConversational(start)
  const say = await openRoom(main)
  const listening = main.page.getByText('Listening')
  const notice = main.page.getByRole('alert').filter({ hasText: 'The microphone is gone' })

  serveTranscripts(openai, 'Which lamp fits into my room?')
  // The answer is written slowly, so that the microphone disappears while it is still under way.
  ollama.next({ text: 'The red one is the best for it.', rate: 2 })
  await main.click('chief.talk')
  await listening.waitFor({ timeout: 60_000 })
  await say('request.wav')
  await talk(main).getByText('Which lamp fits into my room?').waitFor()
  await say.unplug({ hasOther: true })
  await notice.waitFor()
  // The whole text is compared, because a request to say it again would be wrong here: the
  // question has already arrived, and its answer is still completed.
  expect(await notice.textContent()).toBe('The microphone is gone. Connect it again to go on.')
  await talk(main).getByText('The red one is the best for it.').waitFor()

  await main.click('chief.talk')
  await listening.waitFor()
  // Not awaited yet, since the microphone has to vanish in the middle of the sentence. The sound
  // is awaited at the end, so that it doesn't go on after the story.
  const said = say('request.wav')
  await expect.poll(() => main.page.evaluate(() => window.tavik.conversation.phase())).toBe('capturing')
  await say.unplug({ hasOther: true })
  await main.page.getByText('what you said last wasn’t sent yet').waitFor()
  await main.control('chief.send-speech').waitFor()
  await said
})

/** How long somebody speaks in the sound file that a request has sent, from their first sound to the last. */
function spokenMs(body: Buffer): number {
  // The request has several parts, so the sound is cut out of it: from behind the 44 bytes of the
  // WAV header to the line break before the last boundary.
  const sound = body.subarray(body.indexOf('RIFF') + 44, body.lastIndexOf('\r\n--'))
  // Each sample has two bytes. Those louder than 1000 of 32,767 count as speech. At 16 samples a
  // millisecond, a first loud sample at 1,600 and a last at 25,600 give 24,000 / 16 = 1500.
  // Without a loud sample both places are -1, and the result is 0.
  const loud = Array.from(
    { length: sound.length >> 1 },
    (_, at) => Math.abs(sound.readInt16LE(2 * at)) > 1000,
  )
  return (loud.lastIndexOf(true) - loud.indexOf(true)) / 16
}

story('on macOS the microphone opens only once the user has allowed it there', async ({ start }) => {
  const app = await start({ platform: 'darwin', args: microphone('request.wav') })
  const { page } = await app.window()
  // Gives the number of audio tracks or the name of the error, as a stream itself can't be handed
  // from the page to the test.
  const listen = () =>
    page.evaluate(() =>
      navigator.mediaDevices.getUserMedia({ audio: true }).then(
        stream => stream.getAudioTracks().length,
        ({ name }) => name,
      ),
    )
  app.person.answer('systemPreferences.askForMediaAccess', false)
  expect(await listen()).toBe('NotAllowedError')
  expect(await listen()).toBe(1)
  // The system is asked both times. A refusal must not be remembered, or the user could never
  // allow the microphone afterwards.
  const asked = app.person.notices.filter(({ kind }) => kind === 'systemPreferences.askForMediaAccess')
  expect(asked.map(({ details }) => details)).toEqual([
    { mediaType: 'microphone' },
    { mediaType: 'microphone' },
  ])
})
