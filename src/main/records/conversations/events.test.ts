/*
 * Checks that events and the sentences that tell them agree in both directions. Each row of the
 * table has a fact, the words said before it and the sentence expected. The test builds the
 * message, stores it with its event, and then removes the event to see it recovered from the words
 * alone. The last test covers old questions that name agents by their ids.
 */
import '../../frame/storage/testing.ts'
import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import type { ChiefFact } from '../../../contract/index.ts'
import { DEFAULT_WS_ID, db } from '../../frame/storage/index.ts'
import { createAgent } from '../agents/index.ts'
import { eventMessage, insertChiefMessage, listChiefMessages } from './index.ts'

const proposal = (title: string, paramsSummary: string, gate: 'propose' | 'destructive' = 'propose') =>
  ({ type: 'proposal', proposal: { id: 'a.b', gate, title, paramsSummary } }) as const
const approved = { type: 'approved', id: 'a.b' } as const

/**
 * The report gives only the iterations, so the task's id and the token counts must be empty and
 * zero here to equal what is read back. The line break shows that a detail may run over several
 * lines.
 */
const ended = {
  taskId: '',
  detail: 'Two\nletters',
  expectationResult: null,
  cost: { iterations: 3, tokensIn: 0, tokensOut: 0, cacheRead: 0, cacheCreation: 0 },
}

/**
 * A blank line and brackets of its own: neither may be mistaken for the beginning of the sentence
 * that follows.
 */
const SAID = 'First.\n\n[With brackets](x)'

test.each<[fact: ChiefFact, said: string, sentence: string]>([
  [proposal('Read it', '(no params)'), SAID, "I'd like to run: Read it ((no params)). Approve?"],
  [
    proposal('Operate another app (computer use)', 'goal=Open (all) mail, app=Mail'),
    '',
    "I'd like to run: Operate another app (computer use) (goal=Open (all) mail, app=Mail). Approve?",
  ],
  [
    proposal('Read the page', 'Lamps (2) — https://a.example/ (in B)', 'destructive'),
    SAID,
    'This is a destructive action — please confirm: Read the page (Lamps (2) — https://a.example/ (in B)).',
  ],
  [{ ...approved, ending: 'done', detail: '2/2\nsteps' }, '', '[Approved & executed: a.b — 2/2\nsteps]'],
  [
    { ...approved, ending: 'handoff', detail: '1/2 steps (handoff)' },
    '',
    '[Approved & executed: a.b — 1/2 steps (handoff)]',
  ],
  [{ ...approved, ending: 'failed', detail: 'It stopped.' }, '', '[Approved but FAILED: a.b — It stopped.]'],
  [{ ...approved, ending: 'error', detail: 'Expired.' }, '', '[Approved but ERROR: a.b — Expired.]'],
  [{ type: 'declined' }, '', '[Proposal declined — nothing was executed.]'],
  [{ type: 'task', goal: 'Open Mail' }, '', '[Computer-use task: Open Mail]'],
  [
    { type: 'taskEnded', goal: 'Open Mail\nand read', targetApp: 'Mail', end: { ...ended, state: 'DONE' } },
    '',
    '[Computer-use task completed]\nGoal: Open Mail\nand read\nTarget app: Mail\nIterations: 3\nResult: Two\nletters',
  ],
  [
    {
      type: 'taskEnded',
      goal: 'Save',
      targetApp: 'Notes',
      end: { ...ended, state: 'FAILED-EXPECTATION', expectationResult: 'MISSING' },
    },
    '',
    '[Computer-use task FAILED-EXPECTATION]\nGoal: Save\nTarget app: Notes\nIterations: 3\nFilesystem expectation: MISSING\nReason it ended as FAILED-EXPECTATION: Two\nletters',
  ],
  [{ type: 'acquisition', id: 'set-1' }, SAID, '[[approval:set-1]]'],
  [{ type: 'cutOff' }, SAID, 'This answer reached its length limit and ends here.'],
  [
    { type: 'failure', reason: 'No key.\n\nAdd one.' },
    SAID,
    'Something went wrong on my end: No key.\n\nAdd one.',
  ],
])('%j is told in words, and known again from them alone', (fact, said, sentence) => {
  const { content, event } = eventMessage(fact, said)
  // `textEnd` parts the words from the sentence. Trimming removes the gap between them, which is a
  // blank line or, before an approval mark, one space.
  expect([content.slice(0, event.textEnd), content.slice(event.textEnd).trim()]).toEqual([said, sentence])

  const latest = () => listChiefMessages('s', 1)[0]
  const id = insertChiefMessage('s', 'assistant', content, { event })
  expect(latest()).toMatchObject({ content, event })
  // Earlier versions stored it like this. Their questions name no action.
  db.run('UPDATE chief_conversations SET event_json = NULL WHERE id = ?', [id])
  // The words of a question don't name the action, so its id comes back empty. Everything else
  // must equal the event that was stored.
  expect(latest()?.event).toEqual(
    event.type === 'proposal' ? { ...event, proposal: { ...event.proposal, id: '' } } : event,
  )
  // What a model or the user says is theirs, whatever it looks like.
  insertChiefMessage('s', 'assistant', content)
  // The same words stored now without an event stay plain text. They are searched for a sentence
  // only where `event_json` is NULL, as set above.
  expect(latest()).not.toHaveProperty('event')
})

test('a question of an earlier version names what it was about', () => {
  const { id } = createAgent({ workspaceId: DEFAULT_WS_ID, name: 'Ada', icon: '', color: '' })
  // No agent has this id, so there is no name for it and it must stay as it is.
  const gone = randomUUID()
  const asked = insertChiefMessage(
    'old',
    'assistant',
    `I'd like to run: Move an agent (agent=${id}, to=${gone}). Approve?`,
  )
  // Without its record the question is read from its text, and the id of a known agent is replaced
  // by the name.
  db.run('UPDATE chief_conversations SET event_json = NULL WHERE id = ?', [asked])
  expect(listChiefMessages('old')).toMatchObject([
    { event: { proposal: { title: 'Move an agent', paramsSummary: `agent=Ada, to=${gone}` } } },
  ])
})
