/*
 * These tests pin down the conversation's state machine, which decides from one event at a time
 * what phase comes next and what has to be done. They feed `reduce` a list of events, hand each
 * returned state to the next call, and compare the outcome with the expected phase or effects. No
 * timer, microphone or window takes part, so the order of the events is all that stands for time.
 * The table checks the phase and the kinds of effect after the last event. The tests below it
 * check the texts that the effects carry, above all for a message spoken with a pause in it.
 */
import { expect, test } from 'vitest'
import { type ConversationEvent, initialState, reduce } from './door.ts'

const due = (isDue: boolean): ConversationEvent => ({ type: 'replyDue', isDue })
/**
 * The duration decides whether it was speech at all. The limit is 190 ms, so 96 is discarded as a
 * noise and 192 is sent to be transcribed.
 */
const said = (durationMs: number): ConversationEvent => ({ type: 'speechEnd', durationMs })
const heard = (text: string): ConversationEvent => ({ type: 'transcript', text })
/**
 * Unlike a transcript, this counts without an utterance waiting for its text, so it works in the
 * middle of a reply.
 */
const calledOut: ConversationEvent = { type: 'calledOut', text: 'Stop!' }
/**
 * The transcript is trimmed, and since no other utterance is unread, it is sent at once: this ends
 * in `thinking` with a `say`.
 */
const asked = ['doorOpen', 'speechStart', said(400), heard(' Hello ')] as const
const unread = { type: 'unread', reason: 'The service is down.' } as const
const answered = [...asked, 'replyStart'] as const
/**
 * This leaves the reply interrupted and one utterance unread. What the next transcript says
 * decides whether the reply goes on, is replaced or is stopped.
 */
const interrupted = [...answered, 'speechStart', said(300)] as const

/**
 * An event without data can be written as its bare type. Those that need data are excluded, so
 * leaving it out doesn't compile.
 */
type Step =
  | ConversationEvent
  | Exclude<
      ConversationEvent['type'],
      'failed' | 'unread' | 'replyDue' | 'speechEnd' | 'transcript' | 'calledOut'
    >

// `last` holds only the effects of the final step. A row that ends in `[]` says that this step
// asks for nothing, even if earlier ones did.
test.each<readonly [what: string, steps: readonly Step[], phase: string, last: readonly string[]]>([
  ['what is said goes to the chief', asked, 'thinking', ['say']],
  ['a cough is no word', ['doorOpen', 'speechStart', said(96)], 'open', ['discardCapture']],
  ['a short "no" is one', ['doorOpen', 'speechStart', said(192)], 'thinking', ['stopCapture']],
  ['silence goes on', ['doorOpen', 'speechStart', said(500), heard(' ')], 'open', []],
  ['nobody speaks', ['doorOpen', 'idleTimeout'], 'closed', []],
  ['whoever speaks is not cut off', ['doorOpen', 'speechStart', 'idleTimeout'], 'capturing', []],
  ['after a reply, the user has the word', [...answered, 'replyEnd'], 'open', []],
  ['a typed message is answered aloud', ['doorOpen', 'replyStart'], 'speaking', []],
  [
    'what is said while the chief thinks is heard, too',
    [...asked, due(true), 'speechStart', said(900)],
    'thinking',
    ['stopCapture'],
  ],
  [
    'a cough meanwhile changes nothing',
    [...asked, due(true), 'speechStart', said(0)],
    'thinking',
    ['discardCapture'],
  ],
  ['nor does silence', [...asked, due(true), heard('')], 'thinking', []],
  ['what was said before it was opened counts for nothing', [...answered, heard('')], 'speaking', []],
  ['the next reply is waited for', [...answered, due(true), 'replyEnd', 'idleTimeout'], 'thinking', []],
  ['a held message is waited for', ['doorOpen', due(true), 'idleTimeout'], 'thinking', []],
  ['a reply without words ends', ['doorOpen', due(true), due(false), 'replyEnd'], 'open', []],
  ['a slow service is waited for', [...answered, 'speechStart', said(300), 'replyEnd'], 'thinking', []],
  ['a word ends the reply', [...interrupted, heard('And the red one?')], 'thinking', ['say']],
  ['"Stop!" ends it without another', [...interrupted, heard('Stop!')], 'open', ['stop']],
  [
    'or what the chief is at',
    [...asked, due(true), 'speechStart', said(300), heard('Halt, Kaelo!'), due(false), 'replyEnd'],
    'open',
    [],
  ],
  ['it may mean work elsewhere', ['doorOpen', 'speechStart', said(300), heard('Stop!')], 'open', ['stop']],
  ['after an echo it goes on', [...interrupted, heard('')], 'speaking', []],
  ['"Stop!" counts even if nothing else does', [...answered, calledOut], 'open', ['stop']],
  ['or once the user is heard again', [...answered, 'speechStart', calledOut], 'capturing', ['stop']],
  ['after a cough, too', [...answered, 'speechStart', said(0)], 'speaking', ['discardCapture']],
  ['the reply is silenced first', [...interrupted, 'replyEnd', heard('')], 'open', []],
  [
    'who goes on has not said all',
    ['doorOpen', 'speechStart', said(500), 'speechStart', heard('Buy a lamp')],
    'capturing',
    [],
  ],
  [
    'of what is cancelled, the first half isn’t sent either',
    ['doorOpen', 'speechStart', said(500), 'speechStart', heard('Buy a lamp'), 'cancelled', said(0)],
    'open',
    ['discardCapture'],
  ],
  [
    'the user closes it while they speak',
    ['doorOpen', 'speechStart', 'doorClose'],
    'closed',
    ['discardCapture'],
  ],
  ['a reply that waits ends with it', [...interrupted, 'doorClose'], 'closed', ['cancelSpeech']],
  [
    'a service that fails cuts nobody off',
    ['doorOpen', 'speechStart', said(500), 'speechStart', unread, said(500)],
    'thinking',
    ['stopCapture'],
  ],
  [
    'once they pause, it is theirs to send',
    ['doorOpen', 'speechStart', said(500), unread],
    'closed',
    ['announce', 'keep'],
  ],
  ['the microphone fails', ['doorOpen', { type: 'failed', reason: 'Gone.' }], 'closed', ['announce']],
  ['closed, it hears nothing', ['speechStart', 'replyStart', 'doorClose'], 'closed', []],
])('%s', (_what, steps, phase, last) => {
  let state = initialState
  let effects: readonly { kind: string }[] = []
  // Each step replaces both the state and the effects. A name is wrapped into an event first.
  for (const step of steps) {
    ;[state, ...effects] = reduce(state, typeof step === 'string' ? { type: step } : step)
  }
  expect([state.phase, effects.map(({ kind }) => kind)]).toEqual([phase, last])
})

// While the user is still speaking, the first half may already be text. It has to wait until the
// second half is read, or turns out to be a noise.
test.each<readonly [how: string, end: ConversationEvent]>([
  ['the second half', heard('and paint it red.')],
  ['a cough', said(0)],
])('a sentence with a pause reaches the chief whole, after %s', (_how, end) => {
  const halves = [{ type: 'doorOpen' }, { type: 'speechStart' }, said(500), { type: 'speechStart' }] as const
  // With a second half, both utterances are unread at once: the count goes from 2 to 1 with "Buy a
  // lamp", and only at 0 is the whole sent. With a cough, the first text arrives during the
  // capture, and discarding the noise releases it.
  const rest = end.type === 'transcript' ? [said(500), heard('Buy a lamp'), end] : [heard('Buy a lamp'), end]
  // It gathers what is sent over all the events, so a half that was sent too early would show up
  // as an entry of its own.
  const told: string[] = []
  let state = initialState
  for (const event of [...halves, ...rest]) {
    const [next, ...effects] = reduce(state, event)
    state = next
    for (const effect of effects) if (effect.kind === 'say') told.push(effect.text)
  }
  expect(told).toEqual([end.type === 'transcript' ? 'Buy a lamp and paint it red.' : 'Buy a lamp'])
})

test('half a sentence is never sent by itself', () => {
  const events = [{ type: 'doorOpen' }, { type: 'speechStart' }, said(500), { type: 'speechStart' }] as const
  let state = initialState
  let effects: readonly object[] = []
  // "Delete the list" arrives while the user speaks again, so it is held back. When the second
  // half then can't be read, the conversation closes with that text unsent.
  for (const event of [...events, heard('Delete the list'), said(500), unread])
    [state, ...effects] = reduce(state, event)
  expect(effects).toContainEqual({ kind: 'keep', said: 'Delete the list', reason: unread.reason })
  expect(effects).not.toContainEqual(expect.objectContaining({ kind: 'say' }))
})

test('what was said before "Stop!" isn’t sent, and isn’t lost', () => {
  const events = [{ type: 'doorOpen' }, { type: 'speechStart' }, said(500), { type: 'speechStart' }] as const
  let state = initialState
  let effects: readonly object[] = []
  // With "Delete it" held back, the next transcript ends the message only if it is nothing but a
  // call to stop, as "No, stop!" is.
  for (const event of [...events, said(300), heard('Delete it'), heard('No, stop!')])
    [state, ...effects] = reduce(state, event)
  // The held text travels in the `stop` effect instead of a `say`.
  expect(effects).toEqual([{ kind: 'stop', word: 'No, stop!', said: 'Delete it' }])
  ;[, ...effects] = reduce({ phase: 'thinking', unread: 1, said: 'Meet me at the bus' }, heard('stop in Fen'))
  // Here "stop" is followed by other words, so it is joined to the held text like any second half.
  expect(effects).toEqual([{ kind: 'say', text: 'Meet me at the bus stop in Fen' }])
})
