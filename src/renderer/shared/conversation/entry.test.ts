/*
 * Checks how stored messages and fresh answers become what a conversation shows. The table sends
 * one message with varying facts through entryOf; the last test sends an answer through saidIn.
 * Both rely on textEnd to split the reply from the sentence after it.
 */
import { expect, test } from 'vitest'
import type { ChiefEvent, ChiefFact } from '../../../contract/index.ts'
import { entryOf, saidIn } from './entry.ts'

/**
 * Its 19 characters include the link's markup, since textEnd counts in the raw content and not in
 * what is rendered.
 */
const WORDS = 'I can [do](a) that.'
const proposal = {
  id: 'project.delete',
  title: 'Delete a project',
  paramsSummary: 'project=p-1',
  gate: 'destructive',
} as const
const approved = { type: 'approved', id: 'a.b', title: 'Do it', detail: 'So it was.' } as const

// Rows name only the fields that matter, because toMatchObject ignores the others. Without a fact
// there is no textEnd, so the whole content stays as text.
test.each<[ChiefFact | undefined, object]>([
  [undefined, { by: 'chief', text: `${WORDS}\n\nAnd so on.` }],
  [
    { type: 'proposal', proposal },
    { by: 'chief', text: WORDS, proposal },
  ],
  [
    { type: 'failure', reason: 'The vendor is away.' },
    { by: 'chief', text: WORDS, failure: 'And so on.' },
  ],
  [{ type: 'cutOff' }, { text: WORDS, cutOff: { why: 'And so on.', canGoOn: true } }],
  [
    { type: 'acquisition', id: 'set-1' },
    { text: WORDS, acquisition: 'set-1' },
  ],
  [
    { ...approved, ending: 'done' },
    { by: null, state: 'done', action: 'Do it' },
  ],
  [
    { ...approved, ending: 'handoff' },
    { by: null, state: 'waiting' },
  ],
  [
    { ...approved, ending: 'failed', reason: 'It runs already.' },
    { by: null, state: 'failed', text: expect.stringContaining('half-way. It runs already. Look at') },
  ],
  [
    { ...approved, ending: 'error' },
    { by: null, state: 'failed', text: 'Not done. So it was.' },
  ],
  [
    { ...approved, ending: 'stopped' },
    { by: null, state: 'cancelled' },
  ],
  [{ type: 'declined' }, { by: null, state: 'cancelled' }],
])('a message that stands for %j', (fact, shown) => {
  const event: ChiefEvent | undefined = fact && { ...fact, textEnd: WORDS.length }
  const message = {
    id: 'm',
    sessionId: 's',
    role: 'assistant',
    inputMode: 'text',
    createdAt: '2026-03-01T10:00:00.000Z',
    content: `${WORDS}\n\nAnd so on.`,
  } as const
  expect(entryOf({ ...message, event })).toMatchObject(shown)
})

test('a new proposal can be decided, and its sentence is not said twice', () => {
  // Unlike the proposal in the table, this one has a token, which isWaiting requires before it
  // counts a proposal as waiting.
  const event = {
    type: 'proposal',
    proposal: { ...proposal, token: 't' },
    textEnd: WORDS.length,
  } as const
  expect(saidIn({ response: `${WORDS}\n\nPlease confirm.`, actions: [], event })).toMatchObject({
    text: WORDS,
    proposal: { ...proposal, token: 't' },
  })
})
