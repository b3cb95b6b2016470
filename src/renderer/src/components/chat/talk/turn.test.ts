/*
 * Drives the real conversation store and the turn functions against a stubbed `tavik` bridge, and
 * then reads what stands in the conversation and in its field. A test sets `answer` for the next
 * call of `chat`, and `stored` for the history that is read back. Sending lasts until the reply
 * has ended, so a test that acts during one holds back the answer's promise, waits until the turn
 * is listed, and awaits the sending last. The tests share the conversation `c`, which has to be
 * removed after each.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ChiefAnswer, ChiefMessage } from '../../../../../contract/index.ts'
import { resumeBegun } from '../../../lib/useBegun.ts'
import { begunChat, conversations, drafts } from './conversations.ts'
import { followChief } from './follow.ts'
import { openConversation } from './history.ts'
import { sendAgain, sendDraft, stopConversation, takeBackNext, takeWritten } from './turn.ts'

/**
 * The stub looks up both variables at each call, so a test can replace them between two turns, or
 * even while `chat` is running.
 */
let answer: () => Promise<ChiefAnswer>
let stored: Pick<ChiefMessage, 'role' | 'content'>[]

beforeEach(() => {
  stored = []
  vi.stubGlobal('tavik', {
    chief: { getHistory: async () => stored, chat: () => answer() },
    voice: { getConfig: async () => ({ voiceEnabled: false }), dropSpeech() {} },
    conversation: { replyDue() {} },
    workspaces: { list: async () => ({ activeRoot: 'w', workspaces: [] }) },
  })
})
// The stores belong to their modules and outlive a test. Entries, a notice or a draft left here
// would show up in the next one.
afterEach(() => {
  conversations.delete('c')
  drafts.delete('c')
  vi.unstubAllGlobals()
})

async function say(text: string): Promise<void> {
  await openConversation('c')
  drafts.set('c', text)
  await sendDraft('c')
}

const shown = () => conversations.get('c')?.entries.map(entry => [entry.by, entry.text])

const refuse = async () => {
  throw new Error('The database is locked.')
}

// The three ways to a refusal: an `error`, a `response` without `actions`, and a throw while the
// history doesn't hold the message. The sent entry is taken out, and its text goes through `next`
// back into the field. The notice loses the brackets around it, so “[ Paused. Resume it. ]”
// becomes “Paused. Resume it.”
test.each([
  ['no chief', async () => ({ error: 'Chief not initialized.' }), 'Chief not initialized.'],
  ['a pause', async () => ({ response: '[ Paused. Resume it. ]' }), 'Paused. Resume it.'],
  ['a failure before it was stored', refuse, 'The database is locked.'],
])('a message that met %s is back in the field', async (_, answered, notice) => {
  answer = answered
  await say('Hello')
  expect(shown()).toEqual([])
  expect(drafts.get('c')).toBe('Hello')
  expect(conversations.get('c')).toMatchObject({ notice, turns: [] })
})

test('a text that is longer than any message may be never gets into the field', async () => {
  await openConversation('c')
  takeWritten('c', 'Lamps.')
  // Seven characters 30,000 times make 210,000, which is over the limit of 200,000. The draft
  // keeps its last text that fitted, and the next text that fits clears the notice.
  takeWritten('c', 'Lamps. '.repeat(30_000))
  expect(drafts.get('c')).toBe('Lamps.')
  const [length, limit] = [210_000, 200_000].map(count => count.toLocaleString())
  expect(conversations.get('c')?.notice).toContain(`${length} characters, and a message holds ${limit}`)
  takeWritten('c', 'Lamps!')
  expect(conversations.get('c')?.notice).toBeNull()
})

test('a stored message whose turn failed stays, with the reason below', async () => {
  answer = async () => {
    // The history holds the message before the call throws. That alone tells this case from the
    // refusal above: the last user message there equals the sent text, so the error becomes a
    // failed reply and the entry stays.
    stored = [{ role: 'user', content: 'Hello' }]
    return refuse()
  }
  await say('Hello')
  expect(conversations.get('c')?.entries).toMatchObject([
    { by: 'user', text: 'Hello' },
    { by: 'chief', failure: 'The database is locked.', isLive: false },
  ])
  expect(drafts.get('c')).toBe('')
})

test('what is sent during a reply goes out after it, as one message, and can be taken back until then', async () => {
  const first = Promise.withResolvers<ChiefAnswer>()
  answer = () => first.promise
  const whole = say('First')
  // The conversation is opened asynchronously before anything is sent. Without this wait, “Second”
  // could be sent while no turn is listed yet.
  await expect.poll(() => conversations.get('c')?.turns).toHaveLength(1)
  for (const text of ['Second', 'Third']) {
    drafts.set('c', text)
    await sendDraft('c')
  }
  drafts.set('c', 'Fourth')
  // Both texts wait in `next`, joined by a blank line. Taking them back puts them before “Fourth”,
  // in the order in which they were written, and the next sending queues all three as one message.
  takeBackNext('c')
  expect(drafts.get('c')).toBe('Second\n\nThird\n\nFourth')
  await sendDraft('c')

  // Replaced before the first reply ends, because its end sends the waiting message at once.
  // `whole` covers that second turn, too.
  answer = async () => ({ response: 'All done.', actions: [] })
  first.resolve({ response: 'Done.', actions: [] })
  await whole
  expect(shown()).toEqual([
    ['user', 'First'],
    ['chief', 'Done.'],
    ['user', 'Second\n\nThird\n\nFourth'],
    ['chief', 'All done.'],
  ])
  expect(drafts.get('c')).toBe('')
})

test('an approved action is stopped before the answer that it may wait for', async () => {
  const stopTurn = vi.fn(async () => ({ stopped: true }))
  Object.assign(window.tavik.chief, { stopTurn })
  await openConversation('c')
  const proposal = { id: 'a.b', gate: 'propose', title: 'Add', paramsSummary: '', token: 'p' } as const
  const asked = {
    id: 'e',
    at: '',
    by: 'chief',
    text: '',
    proposal: { ...proposal, isUnderWay: true },
  } as const
  // Puts a turn and an action under way straight into the store, so no `chat` call is needed. The
  // order of the calls below matters: each stop is awaited before the next, so the action's token
  // has to come before the turn.
  conversations.change('c', last => ({ ...last, turns: ['t'], entries: [asked as never] }))
  await stopConversation('c')
  expect(stopTurn.mock.calls).toEqual([['p'], ['t']])
})

test('“Stop!” ends what is under way, and goes to the chief only if it says more or nothing was to stop', async () => {
  let isUnderWay = true
  const callOff = vi.fn(async () => {
    const what = ['“Add lamps” in Stockroom']
    const told = { id: 'n', role: 'assistant', content: '', event: { type: 'calledOff', what, textEnd: 0 } }
    return isUnderWay ? { hasEnded: true, told } : { hasEnded: false }
  })
  Object.assign(window.tavik.chief, { callOff })
  answer = async () => ({ response: 'I do nothing.', actions: [] })
  // Something has ended and the text says nothing more, so no user entry is added and the chief
  // isn't asked. Only the told event appears, with null as its speaker.
  await say('Stop!')
  const stopped = [null, 'Stopped: “Add lamps” in Stockroom.']
  expect(shown()).toEqual([stopped])
  await say('Stop it now')
  isUnderWay = false
  await say('Stop!')
  await say('Wait until Ann has answered')
  expect(shown()?.slice(1)).toEqual([
    stopped,
    ['user', 'Stop it now'],
    ['chief', 'I do nothing.'],
    ['user', 'Stop!'],
    ['chief', 'I do nothing.'],
    ['user', 'Wait until Ann has answered'],
    ['chief', 'I do nothing.'],
  ])
  // The three texts that ask to stop each call it once. “Wait until Ann has answered” doesn't
  // count as one of them, and goes straight to the chief.
  expect(callOff).toHaveBeenCalledTimes(3)
})

test('whatever is not sent yet is kept for the next page, and nothing else', async () => {
  await resumeBegun(begunChat)
  // The key ends in the active root that the stubbed list of workspaces gives, here `w`. Nothing
  // is written to the browser's storage until the workspace is known, which is why the chat is
  // resumed first.
  const kept = () => JSON.parse(localStorage.getItem('tavik:chat:w') ?? '{}').unsent?.c
  const first = Promise.withResolvers<ChiefAnswer>()
  answer = () => first.promise
  const whole = say('First')
  await expect.poll(() => conversations.get('c')?.turns).toHaveLength(1)
  expect(kept()).toBeUndefined()
  drafts.set('c', 'Second')
  await sendDraft('c')
  drafts.set('c', 'Third')
  expect(kept()).toBe('Second\n\nThird')
  // `answer` stays as it is, so the turn that now sends “Second” gets the same settled promise and
  // ends, too. “Third” was never sent and is all that is left to keep.
  first.resolve({ response: 'Done.', actions: [] })
  await whole
  expect(kept()).toBe('Third')
})

test('after a failure nothing else goes out by itself, and the message can be sent again', async () => {
  const first = Promise.withResolvers<ChiefAnswer>()
  answer = () => first.promise
  const whole = say('First')
  await expect.poll(() => conversations.get('c')?.turns).toHaveLength(1)
  drafts.set('c', 'Second')
  await sendDraft('c')
  const event = { type: 'failure', reason: 'No key.', textEnd: 0 } as const
  first.resolve({ response: 'No key.', actions: [], event })
  await whole
  // A failed reply doesn't send what waits. It goes back to the field, where the user can decide
  // about it.
  expect(drafts.get('c')).toBe('Second')

  answer = async () => ({ response: 'Done.', actions: [] })
  await sendAgain('c')
  // The failed answer stands after “First”, so the message isn't the last entry and is added anew.
  // The slice skips the first message and its failure.
  expect(shown()?.slice(2)).toEqual([
    ['user', 'First'],
    ['chief', 'Done.'],
  ])
  expect(drafts.get('c')).toBe('Second')
})

test('a message that has lost its answer is not said twice, nor lost when it is refused', async () => {
  stored = [{ role: 'user', content: 'Hello' }]
  await openConversation('c')
  answer = async () => ({ response: '[ Paused. ]' })
  // Here the message is the last entry, so it is asked again without a second entry. For the same
  // reason a refusal neither removes it nor copies it into the field.
  await sendAgain('c')
  expect(shown()).toEqual([['user', 'Hello']])
  expect(conversations.get('c')?.notice).toBe('Paused.')

  answer = async () => ({ response: 'Hi.', actions: [] })
  await sendAgain('c')
  expect(shown()).toEqual([
    ['user', 'Hello'],
    ['chief', 'Hi.'],
  ])
})

test('what belongs to no turn stands in the open conversation as soon as it is stored', async () => {
  const subscribe = () => () => {}
  const onStored = vi.fn(subscribe)
  const others = { onUserTurn: subscribe, onDelta: subscribe, onActivity: subscribe, onCuResult: subscribe }
  Object.assign(window.tavik.chief, { ...others, onStored })
  await openConversation('c')
  const leave = followChief()
  const event = { type: 'unbegun', what: 'Price the lamp', reason: 'No agent has access.', textEnd: 0 }
  const told = { id: 'n', role: 'assistant', content: '', createdAt: '2026-03-01T10:00:00.000Z', event }
  // The callback that `followChief` has registered, called by hand as the bridge would. Nothing is
  // awaited between the calls and the check, so the entry has to be there at once.
  const [hear] = onStored.mock.calls[0] as unknown as [(change: object) => void]
  hear({ sessionId: 'c' })
  hear({ sessionId: 'c', told })
  leave()
  expect(shown()).toEqual([[null, '“Price the lamp” couldn’t begin. No agent has access.']])
})
