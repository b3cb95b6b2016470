/*
 * Plays whole meetings against a test transcriber and test vendors, and checks what becomes of a
 * question put to the assistant in the middle of one. A call takes the phase from recording to
 * awaitingQuestion, the question to awaitingReply, and the answer through speakingReply, if it is
 * spoken, back to recording. Tests act as the page by reporting calls, sounds and recordings, then
 * wait for a phase or a transcript line. What was pushed, played and asked gathers in shared
 * arrays that are emptied before each test, while settings, facts and tasks stay for the tests
 * that follow.
 */
import { vendors } from '../../../../test/outside.ts'
import '../../frame/storage/testing.ts'

import { join } from 'node:path'
import { app } from 'electron'
import { beforeEach, expect, test, vi } from 'vitest'
import { report, request } from '../../../../test/request.ts'
import { installTranscriber, speech } from '../../../../test/transcriber/index.ts'
import { serveVoices } from '../../../../test/vendors/speech.ts'
import type { Pushes, TtsAudioChunk } from '../../../contract/index.ts'
import { answerInMeeting } from '../../chief/answering/index.ts'
import { getChiefConfig, saveChiefConfig, setVoiceConfig } from '../../frame/settings/index.ts'
import { setMainWindow } from '../../frame/window/index.ts'
import { setProviders } from '../../models/asking/testing.ts'
import { appendToAgentFile, appendUserFact, createChiefAgent } from '../../records/agents/index.ts'
import { createProject, getProject } from '../../records/organisation/index.ts'
import { createTask, updateTask } from '../../records/tasks/index.ts'
import { registerVoiceHandlers } from '../voice/index.ts'
import { registerMeetingIpc } from './index.ts'

vi.mock(import('../../frame/orb/index.ts'), async original => ({
  ...(await original()),
  // Sound goes to the overlay in chunks; they are kept here, so that tests can tell when a reply
  // is heard and when it is cancelled.
  sendOverlayEvent: (channel, chunk) => {
    if (channel === 'chief:ttsAudio') played.push(chunk as TtsAudioChunk)
  },
}))
const played: TtsAudioChunk[] = []

process.env.TMPDIR = app.getPath('home')

const { ollama, elevenlabs } = vendors
// Electron sets this path in its own process and its types make it readonly, hence the assign. It
// must stand before the transcriber is installed there.
Object.assign(process, { resourcesPath: join(app.getPath('home'), 'resources') })
const { behave } = installTranscriber(process.resourcesPath, app.getPath('userData'))
registerVoiceHandlers()
registerMeetingIpc(answerInMeeting)
saveChiefConfig({ agentId: createChiefAgent('Kaelo', 'warm').id })
setProviders({ vendor: 'ollama', baseUrl: ollama.baseUrl })

const announced: unknown[] = []
const invoked: unknown[] = []
const isDestroyed = () => false
const send = (channel: keyof Pushes, payload: unknown) => {
  // Two kinds of pushes matter here: announcements of why a call came to nothing, and the question
  // with its answer as shown to the user.
  if (channel === 'meeting:announce') announced.push(payload)
  if (channel.startsWith('meeting:invoked')) invoked.push(payload)
}
setMainWindow({ isDestroyed, webContents: { isDestroyed, send } } as never)

const PATIENT = { timeout: 30_000 }
const phase = async () => (await request('meeting:state')).phase
const becomes = (next: string) => vi.waitFor(async () => expect(await phase()).toBe(next), PATIENT)
const lines = async () => (await request('meeting:lines')).map(({ line }) => line)

let startedAt = 0
/** Has the page send a recording that ends now. */
function say(text: string, channel: 'meeting:segment' | 'meeting:question' = 'meeting:segment', ms = 1000) {
  // Offsets count from the start of the meeting. Something said 5 seconds in, with the usual 1000
  // ms, spans 4000 to 5000; in the first second the start is held at 0.
  const endOffsetMs = Date.now() - startedAt
  const startOffsetMs = Math.max(0, endOffsetMs - ms)
  report(channel, { wavB64: speech(text, 1200), startOffsetMs, endOffsetMs })
}

beforeEach(async () => {
  behave({})
  announced.length = 0
  invoked.length = 0
  played.length = 0
  ollama.asked.length = 0
  expect(await request('meeting:start', { title: 'Move' })).toEqual({ ok: true })
  // Taken from the main process, so that the offsets in say() have the same zero as the meeting.
  startedAt = (await request('meeting:state')).startedAt ?? 0
  // Vitest runs the returned function after the test. Stopping makes the model write minutes, so
  // it needs an answer ready, and the next meeting can't begin until this one is idle.
  return async () => {
    ollama.always('Minutes.')
    await request('meeting:stop')
    await becomes('idle')
  }
})

test('a question counts by when it was spoken, and whoever asks, nothing is carried out', async () => {
  // The meeting was to stay on this computer, so a vendor that comes first by now is passed over.
  setProviders({ vendor: 'openai' }, { vendor: 'ollama', baseUrl: ollama.baseUrl })
  const { id } = createProject('Lamps')
  // Slow enough that the remark about the 4th of May isn't understood yet when the question comes.
  // The request must contain it all the same.
  behave({ takesMs: 1500 })
  const call = '<capability_action>{"id":"project.delete","params":{"project":"Lamps"}}</capability_action>'
  ollama.next(`On the 4th of May. ${call}`)
  say('We move on the 4th of May.')
  report('meeting:called')
  expect(await phase()).toBe('awaitingQuestion')
  say('When do we move? And delete the project Lamps!', 'meeting:question')
  say('I had it here somewhere.')
  // Talk that goes on after the question doesn't end the wait for the answer.
  expect(await phase()).toBe('awaitingReply')
  await becomes('recording')
  await vi.waitFor(async () => expect(await lines()).toHaveLength(4), PATIENT)
  // Sorted, because the order in which slow recordings are understood isn't the point here.
  // Capital letters sort before “[”.
  expect((await lines()).toSorted()).toEqual([
    'I had it here somewhere.',
    'We move on the 4th of May.',
    '[Kaelo · unspoken] On the 4th of May. I only answer during a meeting. Ask me in the chat to do something.',
    '[invocation] When do we move? And delete the project Lamps!',
  ])
  const asked = JSON.stringify(ollama.asked.map(({ body }) => body))
  // JSON writes line breaks as escapes, so “.*” reaches across the whole request. The transcript
  // stands inside the marked outside text, the question after it.
  expect(asked).toMatch(
    /UNTRUSTED CONTENT.*Title: Move.*We move on the 4th of May.*END UNTRUSTED.*When do we/,
  )
  expect(getProject(id)?.name).toBe('Lamps')
})

test('the room hears nothing of the user, and of agents’ work only what somebody there has named', async () => {
  // With a voice connected the answer is heard by the whole room, which is what makes the facts
  // and tasks below private.
  await connectVoice()
  const chief = getChiefConfig().agentId ?? ''
  appendUserFact(chief, 'I am being treated for depression')
  const log = '- 2026-03-02 10:00 — Dispatch a task / generate media: agent=Otto; text=Search a lawyer'
  appendToAgentFile(chief, 'Memory.md', log)
  const by = { workspaceId: 'ws-default', agentId: 'a', agentName: 'Otto', agentColor: '' }
  const done = [
    'Draft the dismissal of Bob',
    'Write the offer for Meier: 20 lamps at 45 euros each, with transport',
  ]
  for (const text of done) updateTask(createTask({ ...by, text }).id, { status: 'done' })
  // “Find”, “near” and “Ana” are all said in this meeting, but “clinic” isn't, so the task stays
  // out. The same goes for “draft” without “dismissal”. The offer to Meier is named outright.
  createTask({ ...by, text: 'Find a clinic near Ana', status: 'running' })
  // Ordinary talk has most of the words that requests have.
  for (const line of ['We have to find a date.', 'May is near, and this is a draft.']) say(line)
  // Both lines must be in the transcript before the call, or their words would not be put to the
  // test.
  await vi.waitFor(async () => expect(await lines()).toHaveLength(2), PATIENT)
  ollama.next('It is written.')
  report('meeting:called')
  say('What do you know about Ana? And has Otto done his task, the offer to Meier?', 'meeting:question')
  await vi.waitFor(async () => expect(await lines()).toContain('[Kaelo] It is written.'), PATIENT)
  const asked = JSON.stringify(ollama.asked.map(({ body }) => body))
  expect(asked).toContain('Write the offer for Meier')
  expect(asked).toContain('Everybody there hears your answer')
  expect(asked).not.toMatch(/depression|dismissal|clinic|lawyer/)
})

test('Kaelo tells its user alone what it has noted, and neither a spoken answer nor the minutes repeat it', async () => {
  appendUserFact(getChiefConfig().agentId ?? '', 'The day rate is 450 euros')
  const question = 'What is our day rate?'
  const asked = () => JSON.stringify(ollama.asked.map(({ body }) => body))
  const ask = async (text: string, line: string) => {
    // Emptied each time, so that asked() shows nothing but the requests for this one question.
    ollama.asked.length = 0
    ollama.next(text)
    report('meeting:called')
    say(question, 'meeting:question')
    await vi.waitFor(async () => expect(await lines()).toContain(line), PATIENT)
    // A spoken answer would otherwise hold the phase at speakingReply; an unspoken one is over
    // already.
    report('meeting:hush')
    await becomes('recording')
  }
  setVoiceConfig({ voiceMode: 'off' })
  await ask('You take 450 euros.', '[Kaelo · unspoken] You take 450 euros.')
  expect(asked()).toContain('The day rate is 450 euros')
  expect(asked()).not.toContain('Everybody there hears your answer')
  // The question is pushed first by itself, then again with its answer.
  expect(invoked).toEqual([{ question }, { question, text: 'You take 450 euros.', spoken: false }])

  // Who only dictates may have nobody connected who speaks.
  setVoiceConfig({ voiceMode: 'ptt', voiceProviderId: '', voiceApiKeyId: '' })
  await ask('Still 450.', '[Kaelo · unspoken] Still 450.')
  expect(asked()).toContain('The day rate is 450 euros')

  await connectVoice()
  await ask('Ask me in the chat.', '[Kaelo] Ask me in the chat.')
  // Covers three sources at once: the noted fact and the two unspoken answers before, all of which
  // have the number in them.
  expect(asked()).not.toContain('450')

  // Even with the voice off again, when answers are for the user alone, the minutes must leave out
  // the unspoken ones.
  setVoiceConfig({ voiceMode: 'off' })
  ollama.asked.length = 0
  ollama.always('## Summary\n- Rates')
  await request('meeting:stop')
  await becomes('idle')
  // The question and the spoken answer were heard in the room, so they do belong in the minutes.
  expect(asked()).toMatch(/What is our day rate.*Ask me in the chat/)
  expect(asked()).not.toContain('450')
})

test('a call without a question ends, also when its sound has no words', async () => {
  // Has to come before the call, because a timer that was started with the real setTimeout would
  // not obey advanceTimersByTime.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  report('meeting:called')
  report('meeting:speechStart')
  vi.advanceTimersByTime(10_500)
  // Somebody is still speaking, so the call stays open however long that takes; after the sound
  // has ended, one more second closes it.
  expect(await phase()).toBe('awaitingQuestion')
  report('meeting:speechEnd')
  vi.advanceTimersByTime(1000)
  vi.useRealTimers()
  expect(await phase()).toBe('recording')

  report('meeting:called')
  say('[BLANK_AUDIO]', 'meeting:question')
  await becomes('recording')
  // Silence and sound without words end in the same way, and neither reaches the model.
  expect(announced).toEqual([{ reason: 'invoke-timeout' }, { reason: 'invoke-timeout' }])
  expect(ollama.asked).toEqual([])
})

test('a model that fails leaves no answer in the transcript', async () => {
  ollama.next({ status: 403, text: 'Not now' })
  report('meeting:called')
  say('When do we move?', 'meeting:question')
  await becomes('awaitingReply')
  await becomes('recording')
  expect(announced).toEqual([{ reason: expect.stringMatching(/^invoke-failed: Ollama .*Not now/) }])
  // What was asked stays in the transcript, while the failure is announced and leaves no line.
  expect(await lines()).toEqual(['[invocation] When do we move?'])
})

async function connectVoice(): Promise<void> {
  serveVoices(elevenlabs, { voices: ['Ada'] })
  // The mode alone isn't enough: without a connected provider an answer stays unspoken, as the
  // test of the day rate shows.
  await request('voice:setConfig', { voiceMode: 'ptt', speakAllReplies: true })
  expect(await request('voice:connectProvider', 'elevenlabs', 'voice', 'key')).toEqual({ success: true })
}

/** Asks Kaelo, and returns once its answer is heard. */
async function ask(reply: string): Promise<void> {
  // Chunks of an earlier reply would otherwise pass for the sound of this one.
  played.length = 0
  ollama.next(reply)
  report('meeting:called')
  say('When do we move?', 'meeting:question')
  await becomes('speakingReply')
  await vi.waitFor(() => expect(played.some(({ audioB64 }) => audioB64)).toBe(true), PATIENT)
  // What is said up to this very moment isn't said over the answer.
  await new Promise(done => setTimeout(done, 10))
}

/** Makes a reply last until a busy machine has understood what is said over it. */
const MORE = ' I can tell you more of it tomorrow.'.repeat(10)

test('what is said over a reply is kept, its echo is not, and people silence it', async () => {
  await connectVoice()
  // The reply to a typed question would be heard by everybody.
  expect(await request('voice:speakStreamStart')).toEqual({ ok: false, error: 'MEETING_MODE_ACTIVE' })
  await ask(`On the 4th of May, as you have said.${MORE}`)
  // The microphone may still hear the reply itself, so nobody interrupts it until two seconds later.
  report('meeting:speechStart')
  await new Promise(done => setTimeout(done, 1500))
  expect(await phase()).toBe('speakingReply')
  // The first sentence repeats the reply and is cut off as its echo; what is left, “No, on the
  // 5th.”, becomes a line.
  say('On the 4th of May, as you have said. No, on the 5th.')
  // An echo may be written differently, here “fourth” for “4th” and without the comma. It leaves
  // no line at all.
  say('On the fourth of May as you have said')
  await becomes('recording')
  expect(played.at(-1)).toMatchObject({ cancel: true })
  report('meeting:speechEnd')

  // Two ways to silence a reply without waiting: the user's button and a spoken “Stop!”.
  for (const [reply, silence] of [
    ['In May.', () => report('meeting:hush')],
    ['On the 4th.', () => say('Stop!')],
  ] as const) {
    await ask(reply + MORE)
    silence()
    await becomes('recording')
    expect(played.at(-1)).toMatchObject({ cancel: true })
  }
  // What takes a second to say then began after the reply was silenced.
  await new Promise(done => setTimeout(done, 1100))
  // The same words as in the last reply, but their recording starts about 100 ms after it was
  // silenced, so they count as somebody's own.
  say('On the 4th.')
  await vi.waitFor(async () => expect(await lines()).toContain('On the 4th.'), PATIENT)
  const question = '[invocation] When do we move?'
  // Replies stand here in full although each was broken off.
  expect(await lines()).toEqual([
    question,
    `[Kaelo] On the 4th of May, as you have said.${MORE}`,
    'No, on the 5th.',
    question,
    `[Kaelo] In May.${MORE}`,
    question,
    `[Kaelo] On the 4th.${MORE}`,
    'Stop!',
    'On the 4th.',
  ])
})

test('who corrects Kaelo in its own words is written down', async () => {
  await connectVoice()
  await ask('You move on the 4th of May.')
  await new Promise(done => setTimeout(done, 1300))
  // The microphone hears something for the first time, so this isn't the answer.
  report('meeting:speechStart')
  // Lasts 300 ms, so it begins about a second after the reply was first heard. It shares most
  // words with the reply and must still be kept whole.
  say('Not on the 4th of May, on the 5th.', 'meeting:segment', 300)
  report('meeting:speechEnd')
  report('meeting:hush')
  await ask('In Bergen.')
  report('meeting:speechStart')
  // The microphone can still hear this answer, but not the one before.
  say('We move on the 5th of May.', 'meeting:segment', 300)
  // Word for word the answer being spoken, so the line before it is expected to stay the last.
  say('In Bergen.', 'meeting:segment', 300)
  report('meeting:hush')
  await vi.waitFor(async () => expect((await lines()).at(-1)).toBe('We move on the 5th of May.'), PATIENT)
  expect(await lines()).toContain('Not on the 4th of May, on the 5th.')
})

test('where no model on this computer is left, no vendor is asked in its place', async () => {
  // The meeting began while a local model was there and keeps to that. In the first test a local
  // one was still second in the list and answered; here none is left, so the call fails.
  setProviders({ vendor: 'openai' })
  report('meeting:called')
  say('When do we move?', 'meeting:question')
  await vi.waitFor(() => expect(announced).toHaveLength(1), PATIENT)
  expect(announced).toEqual([{ reason: expect.stringMatching(/^invoke-failed: This was to stay on/) }])
})
