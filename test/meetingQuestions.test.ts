/*
 * Asks Kaelo a question in the middle of a meeting, once by its spoken phrase with an answer read
 * aloud, and once by a click with a written answer. `openRoom` gives a `say` that plays sound
 * files during the meeting, while `behave` decides what text they become and `ollama.next` what
 * Kaelo replies. Both are set before the recording starts. The stories then follow the notices on
 * the page, from waiting through thinking and back to waiting.
 */
import { rmSync } from 'node:fs'
import { expect } from 'vitest'
import { meetKaelo } from './chief.ts'
import { copyApplication } from './copyApplication.ts'
import { signIn } from './signIn.ts'
import { openRoom } from './sound.ts'
import { story } from './story.ts'
import { installTranscriber } from './transcriber/index.ts'
import { startVendors } from './vendors/index.ts'
import { serveVoices } from './vendors/speech.ts'

const { addresses, ollama, elevenlabs } = await startVendors()
const PATIENT = { timeout: 60_000 }

story(
  'Kaelo is asked in one breath with its phrase, and answers aloud from what was said before',
  async ({ home, start }) => {
    const { main: program, resources } = copyApplication(home)
    const { behave } = installTranscriber(resources, home.inside('.config/DuvevOV'))
    const env = { TMPDIR: home.path }
    const main = await (await start({ home, main: program, addresses, env })).window()
    const { page } = main
    await signIn(main)
    await meetKaelo(main)
    serveVoices(elevenlabs, { voices: ['Ada'] })
    await page.evaluate(async () => {
      await window.tavik.voice.connectProvider('elevenlabs', 'voice', 'key')
      await window.tavik.voice.setConfig({ voiceMode: 'ptt' })
    })
    const say = await openRoom(main)
    // One text for each sound played below, in the same order. The slow transcription means that
    // earlier speech may still lack its text when the question comes, and the answer needs it
    // nevertheless.
    behave({ takesMs: 8000, said: ['We move on the 4th of May.', 'Hey Kaelo', 'when do we move?'] })
    ollama.asked.length = 0
    ollama.next('On the 4th of May.')

    await main.click('chief.meeting-start')
    await page.getByText('Only Kaelo’s answers to ElevenLabs').waitFor()
    await main.picture('meeting-start-phrase', { width: 1280, height: 800 })
    await main.click('chief.meeting-consent')
    await page.getByText('Say “Hey Kaelo” to ask').waitFor(PATIENT)
    await say('request.wav')
    // One call with two files puts the question straight after the phrase.
    await say('phrase.wav', 'request.wav')
    await page.getByText('Kaelo thinks').waitFor(PATIENT)
    await main.picture('meeting-thinks')
    const lines = () =>
      page.evaluate(async () => (await window.tavik.meeting.lines()).map(({ line }) => line))
    await expect.poll(lines, PATIENT).toContain('[Kaelo] On the 4th of May.')
    await main.picture('meeting-answer', { width: 1280, height: 800 })
    await main.picture('meeting-answer-small', { width: 960, height: 600 })
    // The phrase stays an ordinary line, while the question and the answer carry marks that tell
    // them from the talk of the meeting.
    expect(await lines()).toEqual([
      'We move on the 4th of May.',
      'Hey Kaelo',
      '[invocation] when do we move?',
      '[Kaelo] On the 4th of May.',
    ])
    // Neither the question nor the answer holds this whole sentence, so it can have come from
    // nowhere but the meeting's earlier lines.
    expect(JSON.stringify(ollama.asked.map(({ body }) => body))).toContain('We move on the 4th of May.')
    // ElevenLabs is given the answer to speak and nothing else that was said. Requests without a
    // text are left out.
    await expect
      .poll(() => elevenlabs.asked.flatMap(({ body }) => body?.text ?? []))
      .toEqual(['On the 4th of May.'])
    await page.getByText('Say “Hey Kaelo” to ask').waitFor(PATIENT)
  },
)

story(
  'without the phrase’s files and without a voice, Kaelo is asked by a click and answers in writing',
  async ({ home, start }) => {
    const { main: program, resources } = copyApplication(home)
    // Removes the phrase's model from this story's copy, before the start, so the button has to
    // take its place.
    rmSync(home.inside('app/out/renderer/detector/hey_kaelo.onnx'))
    const { behave } = installTranscriber(resources, home.inside('.config/DuvevOV'))
    const env = { TMPDIR: home.path }
    const main = await (await start({ home, main: program, addresses, env })).window()
    const { page } = main
    await signIn(main)
    await meetKaelo(main)
    const say = await openRoom(main)
    behave({ said: ['When do we move?'] })
    ollama.next('On the 4th of May.')

    await main.click('chief.meeting-start')
    await main.click('chief.meeting-consent')
    await main.control('chief.meeting-ask').waitFor(PATIENT)
    await main.picture('meeting-ask', { width: 960, height: 600 })
    // The second click of a double click must not take back the question that the first one
    // opened.
    await main.control('chief.meeting-ask').dblclick()
    await page.getByText('What do you want to know?').waitFor()
    await say('request.wav')
    await page.getByText('On the 4th of May.').waitFor(PATIENT)
    // The button returns after the answer, so another question can follow.
    await main.control('chief.meeting-ask').waitFor(PATIENT)
  },
)
