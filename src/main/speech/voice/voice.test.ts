/*
 * Checks the voice settings and the life of a conversation: when it ends by itself, what the
 * window is told then, and how a meeting shuts it out. Events are dispatched straight to the
 * conversation, and fake timers let an hour pass at once. The conversation's state is shared by
 * the tests, so each one leaves it closed for the next.
 */
import '../../frame/storage/testing.ts'
import { expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import { broadcastChiefState, chiefState } from '../../frame/orb/index.ts'
import { setMainWindow } from '../../frame/window/index.ts'
import { conversationPhase, dispatchToConversation, pauseForTalk } from './conversation.ts'
import { hearMeeting, registerVoiceHandlers } from './index.ts'

registerVoiceHandlers()

test('the voice settings take what they know, and nothing else', async () => {
  const before = await request('voice:getConfig')
  const wrong = ['ptt', { voiceMode: 'loud' }, { voiceCharacterId: 7 }, null]
  // A wrong type or an unknown mode is refused, whereas an unknown field, such as the volume
  // below, is dropped without an error. Neither may change what is stored.
  for (const patch of wrong) await expect(request('voice:setConfig', patch as object)).rejects.toThrow()
  expect(await request('voice:setConfig', { volume: 11 } as object)).toEqual(before)
  expect(await request('voice:getConfig')).toEqual(before)

  // The patch names only the mode and the character. That voice and push-to-talk are enabled as
  // well follows from the mode.
  const changed = {
    ...before,
    voiceMode: 'ptt',
    voiceEnabled: true,
    pttEnabled: true,
    voiceCharacterId: 'onyx',
  }
  expect(await request('voice:setConfig', { voiceMode: 'ptt', voiceCharacterId: 'onyx' })).toEqual(changed)
  expect(await request('voice:testTTS', 'Hello', 'onyx')).toEqual({
    success: false,
    error: 'NO_TTS_PROVIDER',
  })
})

test('a conversation in which nobody speaks ends by itself, but not while the button is held', () => {
  // The clock must be faked before the door opens, or the conversation would start its timer on
  // the real one.
  vi.useFakeTimers()
  dispatchToConversation({ type: 'doorOpen' })
  pauseForTalk(true)
  vi.advanceTimersByTime(60_000)
  expect(conversationPhase()).toBe('open')
  pauseForTalk(false)
  // The wait counts from the release of the button: the 60 seconds before it haven't used up any
  // of these 12.
  vi.advanceTimersByTime(12_000)
  expect(conversationPhase()).toBe('closed')
  vi.useRealTimers()
})

test('a radio doesn’t keep a conversation open for ever', () => {
  const told: unknown[] = []
  const isDestroyed = () => false
  // Keeps the channel and the details of each message in one object, so that both can be matched
  // below.
  const send = (channel: string, details?: object) => told.push({ channel, ...details })
  setMainWindow({ isDestroyed, webContents: { isDestroyed, send } } as never)
  vi.useFakeTimers()
  dispatchToConversation({ type: 'doorOpen' })
  let minutes = 0
  // The limit of 60 only stops the loop if the conversation never closes. It closes in the round
  // where the count is 29, which is then raised to 30; so the last words are "29 past eight", and
  // they are still passed on.
  for (; minutes < 60 && conversationPhase() !== 'closed'; minutes++) {
    dispatchToConversation({ type: 'speechStart' })
    vi.advanceTimersByTime(60_000)
    dispatchToConversation({ type: 'speechEnd', durationMs: 60_000 })
    dispatchToConversation({ type: 'transcript', text: `It is ${minutes} past eight.` })
  }
  vi.useRealTimers()
  expect(minutes).toBe(30)
  const said = expect.objectContaining({ channel: 'conversation:say', text: 'It is 29 past eight.' })
  const why = { channel: 'conversation:announce', reason: expect.stringContaining('after half an hour') }
  expect(told).toEqual(expect.arrayContaining([said, why]))
})

test('a radio that never pauses ends a conversation, too, and what was said is kept', () => {
  const told: string[] = []
  const isDestroyed = () => false
  setMainWindow({
    isDestroyed,
    webContents: { isDestroyed, send: (channel: string) => told.push(channel) },
  } as never)
  vi.useFakeTimers()
  dispatchToConversation({ type: 'doorOpen' })
  dispatchToConversation({ type: 'speechStart' })
  // Half an hour doesn't cut off speech that is under way: after 34 minutes it is still being
  // captured, and one minute later the conversation is closed.
  vi.advanceTimersByTime(34 * 60_000)
  expect(conversationPhase()).toBe('capturing')
  vi.advanceTimersByTime(60_000)
  expect(conversationPhase()).toBe('closed')
  expect(told).toContain('conversation:keep')
  // The next conversation has its own time.
  dispatchToConversation({ type: 'doorOpen' })
  dispatchToConversation({ type: 'doorClose' })
  dispatchToConversation({ type: 'doorOpen' })
  // Two conversations were opened, but only one timer is left, since closing the first took its
  // timer away.
  expect(vi.getTimerCount()).toBe(1)
  dispatchToConversation({ type: 'doorClose' })
  vi.useRealTimers()
})

test('during a meeting nobody speaks to the chief, which comes back to the meeting after other work', async () => {
  await request('voice:setConfig', { voiceMode: 'conversational' })
  dispatchToConversation({ type: 'doorOpen' })
  hearMeeting(true)
  // The meeting has ended the open conversation, and another attempt to open one has no effect
  // while it lasts.
  dispatchToConversation({ type: 'doorOpen' })
  expect(conversationPhase()).toBe('closed')
  const refused = { ok: false, error: expect.stringMatching(/^A meeting is being recorded/) }
  expect(await request('voice:canHear')).toEqual(refused)

  // Other work may show its own state during a meeting, but going idle afterwards leads back to
  // the meeting. Only its end makes the chief idle.
  broadcastChiefState('thinking')
  broadcastChiefState('idle')
  expect(chiefState()).toBe('meeting')
  hearMeeting(false)
  expect(chiefState()).toBe('idle')
})
