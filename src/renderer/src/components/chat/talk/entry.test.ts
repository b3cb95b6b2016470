/*
 * Checks how replies of the chief are taken apart for display, both as stored messages through
 * `entryOf` and as fresh answers through `saidIn`. The table pairs a stored text with the fields
 * it must yield; `toMatchObject` ignores further fields, so a row names only what matters to it.
 * The last test covers a proposal that arrives with a token.
 */
import { expect, test } from 'vitest'
import { CUT_OFF } from '../../../../../contract/chief.ts'
import { entryOf, saidIn } from './entry.ts'

/**
 * The summary has brackets of its own: the title ends at the first " (", and the summary runs on
 * to the last ")." of the sentence.
 */
const proposal = { title: 'Delete a project', summary: 'project=p-1, why=(old) one', isDestructive: true }
const ASKED = 'This is a destructive action — please confirm: Delete a project (project=p-1, why=(old) one).'

test.each([
  ['Plain [text](a) with [brackets].', { by: 'chief', text: 'Plain [text](a) with [brackets].' }],
  [`I can do that.\n\n${ASKED}`, { by: 'chief', text: 'I can do that.', proposal }],
  [
    "I'd like to run: Read the page open in the browser (a — b). Approve?",
    {
      text: '',
      proposal: { title: 'Read the page open in the browser', summary: 'a — b', isDestructive: false },
    },
  ],
  [
    'Half done.\n\nSomething went wrong on my end: The vendor is away.',
    { text: 'Half done.', failure: 'Something went wrong on my end: The vendor is away.' },
  ],
  [`One, two,\n\n${CUT_OFF}`, { text: 'One, two,', isCutOff: true }],
  ['Found two.\n[[approval:set-1]]', { text: 'Found two.', acquisition: 'set-1' }],
  [
    '[Approved & executed: task.read — performed 2/2 steps (completed)]',
    { by: null, state: 'done', action: 'Do it' },
  ],
  ['[Approved & executed: a.b — performed 1/2 steps (handoff)]', { by: null, state: 'waiting' }],
  ['[Approved but FAILED: a.b — It stopped.]', { by: null, state: 'failed', detail: 'It stopped.' }],
  [
    '[Approved but ERROR: unknown — It has expired.]',
    { by: null, state: 'failed', text: 'Not done. It has expired.' },
  ],
  ['[Proposal declined — nothing was executed.]', { by: null, state: 'cancelled' }],
])('a stored reply %j', (content, shown) => {
  // The first action's title, "Do it", is preferred to the id in the text, so "task.read" isn't
  // shown as the action.
  const message = {
    id: 'm',
    sessionId: 's',
    inputMode: 'text',
    createdAt: '2026-03-01T10:00:00.000Z',
    content,
    actions: [{ id: 'a.b', title: 'Do it', status: 'done' as const }],
  }
  expect(entryOf({ ...message, role: 'assistant' })).toMatchObject(shown)
  // What the user writes is theirs, whatever it looks like.
  expect(entryOf({ ...message, role: 'user' })).toMatchObject({ by: 'user', text: content })
})

test('a new proposal can be decided, and its sentence is not said twice', () => {
  const answer = {
    response: `I can do that.\n\n${ASKED}`,
    actions: [],
    capabilityProposal: {
      token: 't',
      id: 'project.delete',
      gate: 'destructive',
      title: 'Delete a project',
      paramsSummary: 'project=p-1',
    },
  } as const
  // The answer's own proposal replaces the one read from the text, hence "project=p-1" without the
  // "why" part, while the sentence is still cut off.
  expect(saidIn(answer)).toMatchObject({
    text: 'I can do that.',
    proposal: { token: 't', summary: 'project=p-1', isDestructive: true },
  })
})
