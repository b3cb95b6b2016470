/*
 * Checks which lines `detailsBehindIds` gives for an id, drawn from the answers and inputs of
 * earlier deeds. The cases in the table combine the shared fixtures into lists of deeds and
 * compare the lines in exact order, while the last test only counts them for a huge answer.
 */
import { expect, test } from 'vitest'
import { detailsBehindIds } from './behindIds.ts'
import type { Deed } from './job.ts'

const deed = (name: string, answer: unknown, more: Partial<Deed> = {}): Deed => ({
  name,
  effect: 'reads',
  input: {},
  answer: typeof answer === 'string' ? answer : JSON.stringify(answer),
  ...more,
})
const [lamps, tax, draft] = ['18c2f3a4b5c6d7e1', '18c2f3a4b5c6d7e2', 'r-8312345678']
/**
 * The second mail names the first as its thread, so `lamps` occurs in both. In a plain list it
 * still has to yield only the first mail's subject.
 */
const mails = [
  { id: lamps, subject: 'New lamps' },
  { id: tax, threadId: lamps, subject: 'Tax papers', from: 'office@tax.example' },
]
/**
 * `from` is expected before `subject`, though the mail holds them the other way round.
 */
const told = ['search: from: office@tax.example', 'search: subject: Tax papers']
/**
 * The id is only in the answer to this deed, so what is told of it has to come from the input.
 */
const made = { effect: 'adds', input: { to: 'ann@example.org', body: 'Dear Ann' } } as const
const given = ['create_draft: to: ann@example.org', 'create_draft: body: Dear Ann']
const changed = { effect: 'overwrites', input: { draftId: draft, body: 'Dear Eve' } } as const
const event = { calendarId: lamps, eventId: tax, title: 'Dentist' }

// Forty matches in one deed give 30 lines, and the lines of `search` must still follow them. In
// the thread, `toSpliced` puts the first mail's subject between the two lines of the second.
test.each<[string, readonly Deed[], value: unknown, readonly string[]]>([
  ['a mail in a list', [deed('search', { mails })], tax, told],
  ['a mail among texts', [deed('search', mails.map(each => JSON.stringify(each)).join('\n'))], tax, told],
  [
    'each of several',
    [deed('search', mails)],
    [lamps, 'unknown1', tax],
    [`${lamps}: `, 'search: subject: New lamps', `${tax}: `, ...told],
  ],
  [
    'the paragraph of a text in which it stands',
    [deed('search', `2 mails\n\nID: ${lamps}\nSubject: Lamps\n\nID: ${tax}.\nSubject: Tax papers`)],
    tax,
    [`search: text: ID: ${tax}.\nSubject: Tax papers`],
  ],
  [
    'a mail, and beside it what a stranger’s file says',
    [deed('read_file', new Array(40).fill({ id: tax, subject: 'Spam' })), deed('search', mails)],
    tax,
    [...new Array(30).fill('read_file: subject: Spam'), ...told],
  ],
  [
    'a thread, and its first mail once',
    [deed('get_thread', { id: lamps, messages: mails })],
    lamps,
    ['from: office@tax.example', 'subject: Tax papers']
      .map(each => `get_thread: messages[2].${each}`)
      .toSpliced(1, 0, 'get_thread: messages[1].subject: New lamps'),
  ],
  ['what was made', [deed('create_draft', { draft: { id: draft } }, made)], draft, given],
  [
    'what was made, as a text says, and then changed',
    [deed('create_draft', `Created!\n\n(id=${draft})`, made), deed('update_draft', 'Done', changed)],
    draft,
    [...given, `create_draft: text: (id=${draft})`, 'update_draft: body: Dear Eve'],
  ],
  ['an event', [deed('list_events', [event])], tax, ['list_events: title: Dentist']],
  ['but not below its calendar', [deed('list_events', [event])], lamps, []],
  ...[5, '1:2', 'section-12', 'DATABASE_URL'].map(
    id => [`nor what others have, too: ${id}`, [deed('get', { id, name: 'Lamp' })], id, []] as never,
  ),
])('below an id stands what tools have said of it and got for it: %s', (_case, done, value, expected) => {
  // Several ids give a heading for each one found, with an empty value and its lines as `parts`;
  // `unknown1` gets none.
  const lines = detailsBehindIds({ done })({ path: 'id', value }).flatMap(({ parts = [], ...each }) =>
    [each, ...parts].map(({ label, value }) => `${label}: ${value}`),
  )
  expect(lines).toEqual(expected)
})

// Spreading this many values into the arguments of one call can overflow the stack.
test('a table of very many cells can be changed after it was read', () => {
  const table = deed('read', { id: '1aB2cD3eF', rows: new Array(150_000).fill({ cell: 1 }) })
  expect(detailsBehindIds({ done: [table] })({ path: 'id', value: '1aB2cD3eF' })).toHaveLength(30)
})
