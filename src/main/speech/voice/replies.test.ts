import { vendors } from '../../../../test/outside.ts'
import '../../frame/storage/testing.ts'

import { EventEmitter } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import { app } from 'electron'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { report, request } from '../../../../test/request.ts'
import { MP3 } from '../../../../test/vendors/media.ts'
import { serveVoices } from '../../../../test/vendors/speech.ts'
import type { TtsAudioChunk } from '../../../contract/index.ts'
import { setMainWindow } from '../../frame/window/index.ts'
import { deleteApiKey } from '../../models/keys/index.ts'
import { createAgent } from '../../records/agents/index.ts'
import { conversationPhase, dispatchToConversation } from './conversation.ts'
import { registerVoiceHandlers } from './index.ts'
import { ECHO_LEARNED_MS, playbackEnded } from './replies.ts'

vi.mock(import('../../frame/orb/index.ts'), async original => ({
  ...(await original()),
  sendOverlayEvent: (_channel, chunk) => void played.push(chunk as TtsAudioChunk),
}))

registerVoiceHandlers()

const { elevenlabs } = vendors
const played: (TtsAudioChunk | 'done')[] = []
let page: EventEmitter
const said = () => elevenlabs.asked.flatMap(({ body }) => body?.text ?? [])

beforeEach(async () => {
  const isDestroyed = () => false
  const send = (channel: string) => channel === 'chief:ttsDone' && played.push('done')
  page = Object.assign(new EventEmitter(), { isDestroyed, send })
  const window = Object.assign(new EventEmitter(), { isDestroyed, webContents: page }) as never
  app.emit('browser-window-created', {}, window)
  setMainWindow(window)
  serveVoices(elevenlabs, { voices: ['Ada', 'Bo'], key: 'mine', lacks: ['user_read'] })
  await request('voice:setConfig', { voiceMode: 'ptt' })
  expect(await request('voice:connectProvider', 'elevenlabs', 'voice', ' mine ')).toEqual({ success: true })
  played.length = 0
  elevenlabs.asked.length = 0
})

/** What the player reports: whether the reply can be heard. */
const sound = (active: boolean) => report('overlay:ttsLevels', { active, bands: [], freqHz: 0, gainDb: 0 })

async function start(): Promise<string> {
  const answer = await request('voice:speakStreamStart')
  if (!answer.ok) throw new Error(answer.error)
  return answer.streamId
}

test('a reply is spoken sentence by sentence while it is written, and a corrected one goes on', async () => {
  const id = await start()
  const tell = (text: string, telling?: 'anew' | 'aside') =>
    request('voice:speakStreamText', id, text, telling)
  await tell('Good morning. I have del')
  expect(said()).toEqual(['Good morning.'])
  await tell('', 'anew')
  await tell('Good morning. I have changed noth')
  await tell('ing. Good morning.')
  await tell('Good morning. I have changed nothing. Good morning.', 'aside')
  await tell('Shall I delete it?', 'aside')
  expect(await request('voice:speakStreamEnd', id)).toBeUndefined()
  expect(said()).toEqual(['Good morning.', 'I have changed nothing.', 'Good morning.', 'Shall I delete it?'])

  const seq = Number(id)
  const sound = { audioB64: MP3.toString('base64'), last: false, seq }
  expect(played).toEqual([
    { audioB64: '', last: false, cancel: true, seq },
    ...[sound, sound, sound, sound],
    { audioB64: '', last: true, seq },
  ])
  playbackEnded(seq - 1)
  expect(played).not.toContain('done')
  playbackEnded(seq)
  expect(played.at(-1)).toBe('done')
})

test('a voice that may not read an agent’s work isn’t given what may quote it', async () => {
  const aiPermissions = { allowedTools: [], allowedProviderIds: ['here'], maxTokensPerTask: 1000 }
  const { id: mira } = createAgent({
    workspaceId: 'ws-default',
    name: 'Mira',
    icon: '',
    color: '',
    aiPermissions,
  })
  const id = await start()
  await request('voice:speakStreamText', id, 'Let me look. ', undefined, 'somebody')
  await request('voice:speakStreamText', id, 'The code is 4711.', undefined, `somebody ${mira}`)
  expect(await request('voice:speakStreamEnd', id)).toContain('only some providers may read')
  expect(said()).toEqual(['Let me look.'])
})

test('a silenced reply says nothing more, also when it was written to its end', async () => {
  elevenlabs.on('', () => new Promise(() => {}))
  const id = await start()
  const spoken = request('voice:speakStreamText', id, 'One. Two. Three.')
  await vi.waitFor(() => expect(said()).toEqual(['One.']), 20_000)
  await request('voice:speakStreamCancel', id)
  await spoken
  await request('voice:speakStreamText', id, 'Four.')
  await request('voice:speakStreamEnd', id)
  expect(said()).toEqual(['One.'])

  serveVoices(elevenlabs, { voices: ['Ada'] })
  const next = await start()
  await request('voice:speakStreamText', next, 'Five.')
  await request('voice:speakStreamEnd', next)
  await request('voice:speakStreamCancel', next)
  expect(played.slice(-2)).toEqual([
    { audioB64: '', last: false, cancel: true, seq: Number(next) + 1 },
    'done',
  ])
})

test('a key that may only speak connects only where one of its voices is chosen', async () => {
  serveVoices(elevenlabs, { voices: ['Ada', 'Bo'], lacks: ['user_read', 'voices_read'] })
  const connect = () => request('voice:connectProvider', 'elevenlabs', 'voice', 'another')
  expect(await connect()).toEqual({ success: true })
  expect(await request('voice:speak', 'Hello again.')).toEqual({ success: true })
  await request('voice:setConfig', { voiceCharacterId: 'nova' })
  expect(await connect()).toMatchObject({ success: false, error: expect.stringContaining('“Voices: Read”') })
})

test('a voice that has ended is replaced by the first that there is, and a refusal is told', async () => {
  expect(await request('voice:getConfig')).toMatchObject({ voiceCharacterId: 'ada' })
  serveVoices(elevenlabs, { voices: ['Cy'], key: 'mine' })
  expect(await request('voice:speak', 'Hello. You.')).toEqual({ success: true })
  expect(await request('voice:speak', 'Hello.  You.')).toEqual({ success: true, deduped: true })
  expect(await request('voice:getConfig')).toMatchObject({ voiceCharacterId: 'cy' })
  expect(elevenlabs.asked.at(-1)?.path).toBe('/v1/text-to-speech/cy')

  serveVoices(elevenlabs, { voices: ['Cy'], key: 'another' })
  const id = await start()
  elevenlabs.asked.length = 0
  await request('voice:speakStreamText', id, 'Hello. You. There.')
  expect(await request('voice:speakStreamEnd', id)).toMatch(
    /^ElevenLabs .*Invalid API key.*Settings → Connections/,
  )
  expect(said()).toEqual(['Hello.'])
  expect(await request('voice:fetchVoices')).toMatchObject({
    success: false,
    error: expect.stringContaining('Invalid API key'),
  })
  expect(await request('voice:connectProvider', 'elevenlabs', 'voice', 'wrong')).toEqual({
    success: false,
    error: 'ElevenLabs key rejected (HTTP 401) — check the key and try again',
  })
})

test('a voice whose provider was removed with its key isn’t connected', async () => {
  expect(await request('voice:getConfig')).toMatchObject({ voiceProviderId: 'elevenlabs' })
  deleteApiKey('voice')
  expect(await request('voice:getConfig')).toMatchObject({ voiceProviderId: '', voiceCharacterId: 'ada' })
})

test('a voice that never answers is waited for once', async () => {
  elevenlabs.on('', () => new Promise(() => {}))
  const id = await start()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const spoken = request('voice:speakStreamText', id, 'One. Two. Three.')
  await vi.waitFor(() => expect(said()).toEqual(['One.']), 20_000)
  await vi.advanceTimersByTimeAsync(30_000)
  await spoken
  expect(await request('voice:speakStreamEnd', id)).toContain('did not answer within 30 seconds')
  expect(said()).toEqual(['One.'])
})

test('Kaelo falls silent with the page that had the reply read aloud', async () => {
  const id = await start()
  await request('voice:speakStreamText', id, 'One. Two. Three')
  played.length = 0
  page.emit('did-navigate')
  expect(played).toEqual([{ audioB64: '', last: false, cancel: true, seq: Number(id) + 1 }, 'done'])
})

test('Kaelo speaks for as long as it is heard, and no longer than its player is there', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const id = await start()
  await request('voice:speakStreamText', id, '我们明天下午三点见面。')
  await request('voice:speakStreamEnd', id)
  for (let seconds = 0; seconds < 30; seconds += 5) {
    sound(true)
    await vi.advanceTimersByTimeAsync(5000)
  }
  expect(played).not.toContain('done')
  await vi.advanceTimersByTimeAsync(5000)
  expect(played).toContain('done')
})

test('who interrupts a reply may use its words, and who began before its echo was known is heard, too', async () => {
  const told: unknown[] = []
  Object.assign(page, {
    send: (channel: string, { text, word }: Record<string, string> = {}) =>
      /say|stop$/.test(channel) && told.push(text ?? word),
  })
  await request('voice:setConfig', { voiceMode: 'conversational', bargeInEnabled: true })
  dispatchToConversation({ type: 'doorOpen' })
  for (const words of ['I could send the letter to Stop!', 'Then send the letter to the bank.']) {
    await request('voice:speakStreamText', await start(), 'I could send the letter to the bank. If')
    await vi.waitFor(() => expect(conversationPhase()).toBe('speaking'))
    report('conversation:speechStart')
    await sleep(ECHO_LEARNED_MS + 100)
    report('conversation:speechStart')
    report('conversation:speechEnd', 900)
    report('conversation:transcript', words)
  }
  expect(told).toEqual(['Stop', 'Then send the letter to the bank.'])
  dispatchToConversation({ type: 'doorClose' })
})

/** Opens the conversation, and answers what is sent as the user's words from then on. */
async function converse(): Promise<readonly unknown[]> {
  const told: unknown[] = []
  Object.assign(page, {
    send: (channel: string, details: { text?: string }) =>
      channel === 'conversation:say' && told.push(details.text),
  })
  await request('voice:setConfig', { voiceMode: 'conversational', bargeInEnabled: false })
  dispatchToConversation({ type: 'doorOpen' })
  return told
}

test.each<
  readonly [what: string, said: readonly (readonly [heardMs: number, words: string])[], told: string[]]
>([
  ['its last word can be its own', [[1500, 'Tuesday?']], []],
  ['another one isn’t, where the microphone didn’t hear it before', [[1500, 'Monday.']], ['Monday.']],
  [
    'once its voice is known, all are the user’s',
    [
      [700, 'Monday'],
      [1400, 'Tuesday.'],
      [0, 'Monday.'],
    ],
    ['Tuesday.', 'Monday.'],
  ],
])('an answer in the words of Kaelo’s question: %s', async (_what, said, expected) => {
  const told = await converse()
  for (const [heardMs, words] of said) {
    const id = await start()
    await request('voice:speakStreamText', id, 'Shall it be Monday or Tuesday? ')
    await vi.waitFor(() => expect(conversationPhase()).toBe('speaking'))
    await sleep(heardMs)
    // Kaelo thinks before it goes on.
    sound(false)
    await sleep(700)
    report('conversation:speechStart')
    await request('voice:speakStreamEnd', id)
    playbackEnded(Number(id))
    report('conversation:speechStart')
    report('conversation:speechEnd', 500)
    report('conversation:transcript', words)
  }
  expect(told).toEqual(expected)
  dispatchToConversation({ type: 'doorClose' })
})

test('a microphone that hears Kaelo doesn’t send the first of its short sentences as an answer', async () => {
  const told = await converse()
  for (const [reply, ms] of [
    ['What is it called?', 1200],
    ['Sure. Shall I delete it?', 500],
  ] as const) {
    const id = await start()
    await request('voice:speakStreamText', id, `${reply} `)
    await vi.waitFor(() => expect(conversationPhase()).toBe('speaking'))
    report('conversation:speechStart')
    await request('voice:speakStreamEnd', id)
    await sleep(ms)
    playbackEnded(Number(id))
    report('conversation:speechStart')
    report('conversation:speechEnd', 900)
    report('conversation:transcript', reply)
  }
  dispatchToConversation({ type: 'doorClose' })
  expect(told).toEqual([])
})

test('who thinks for a moment before answering in Kaelo’s words is heard', async () => {
  const told = await converse()
  const id = await start()
  await request('voice:speakStreamText', id, 'Monday or Tuesday? ')
  await vi.waitFor(() => expect(conversationPhase()).toBe('speaking'))
  report('conversation:speechStart')
  await request('voice:speakStreamEnd', id)
  playbackEnded(Number(id))
  report('conversation:speechStart')
  report('conversation:speechEnd', 1500)
  // The first words aren't text yet.
  report('conversation:speechStart')
  report('conversation:transcript', 'Monday or Tuesday? Well.')
  report('conversation:speechEnd', 500)
  report('conversation:transcript', 'Tuesday.')
  dispatchToConversation({ type: 'doorClose' })
  expect(told).toEqual(['Well. Tuesday.'])
})

test('who opens a conversation has the word: Kaelo’s own isn’t taken for theirs', async () => {
  await request('voice:setConfig', { voiceMode: 'conversational' })
  await request('voice:speakStreamText', await start(), 'Shall it be red? ')
  dispatchToConversation({ type: 'doorOpen' })
  expect(played.includes('done')).toBe(true)
  expect(conversationPhase()).toBe('open')
  dispatchToConversation({ type: 'doorClose' })
})
