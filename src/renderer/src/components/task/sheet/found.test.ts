/*
 * Feeds `foundIn` with answers shaped like those of calendars, mail and notes, and compares the
 * titles and facts it picks. The samples mix fields for people with fields for programs, so a
 * wrong filter shows up as an extra fact. The later tests cover several answers in one text, and
 * text that must be left as it is.
 */
import { expect, test } from 'vitest'
import { foundIn } from './found.ts'

const event = {
  kind: 'calendar#event',
  id: 'e1',
  status: 'confirmed',
  htmlLink: 'https://calendar.example/e1',
  summary: 'Supplier call',
  start: { date: '2026-12-25' },
  creator: { email: 'ann@example.org', self: true },
}
/**
 * `isRead` is false and `content` is markup, so both come out empty, and an entry without words is
 * dropped. That leaves the sender and the preview.
 */
const mail = {
  '@odata.etag': 'W/"x"',
  createdDateTime: '2026-12-24T10:00:00Z',
  subject: 'Hello',
  isRead: false,
  bodyPreview: 'Dear Ann',
  from: { emailAddress: { name: 'Bob', address: 'bob@example.org' } },
  body: { contentType: 'html', content: '<p>Dear Ann</p>' },
}
/**
 * The quotes in the title are escaped in JSON, so the search for it must not stop at the first
 * one.
 */
const page = {
  object: 'page',
  url: 'https://notes.example/p',
  properties: { Name: { type: 'title', title: [{ type: 'text', plain_text: 'The "new" prices' }] } },
}

test.each([
  [
    'events beside what their calendar is called',
    { summary: 'ann@example.org', defaultReminders: [], items: [event] },
    'Supplier call | start 2026-12-25, status confirmed, creator ann@example.org',
  ],
  [
    'whole days with the last of them',
    { summary: 'Away', start: { date: '2026-12-24' }, end: { date: '2026-12-27', lastDay: '2026-12-26' } },
    'Away | start 2026-12-24, end 2026-12-26',
  ],
  ['a mail without its markup', { value: [mail] }, 'Hello | from Bob, body preview Dear Ann'],
  ['a title deep within', { object: 'list', results: [page], has_more: false }, 'The "new" prices | '],
  ['an issue with its labels', { title: 'Lamp', labels: [{ name: 'bug' }] }, 'Lamp | labels bug'],
  ['rows', [['Lamp', 12], ['Desk']], 'Lamp · 12 | ; Desk | '],
  ['only ids', { id: '1', threadId: '2' }, 'Done | '],
  ['nothing', { files: [] }, ''],
])('%s', (_, answer, expected) => {
  // Null and an empty list look the same from here on. The last test checks for null itself.
  const found = foundIn(JSON.stringify(answer)) ?? []
  const told = found.map(({ title, facts }) => `${title} | ${facts.map(fact => fact.join(' ')).join(', ')}`)
  expect(told.join('; ')).toBe(expected)
})

test('of several answers, each has its own entry', () => {
  const dentist = { ...event, summary: 'Dentist' }
  // Indented JSON has line breaks but no empty line here, so splitting at empty lines cuts only
  // between answers.
  const answers = [dentist, { id: 'd1' }, event].map(answer => JSON.stringify(answer, null, 2))
  const found = foundIn([...answers, 'Account: Google Workspace (ann@example.org)'].join('\n\n'))
  // An object with nothing but an id still counts as "Done". The last, untitled entry holds the
  // account.
  expect(found?.map(({ title }) => title)).toEqual(['Dentist', 'Done', 'Supplier call', ''])
  expect(found?.at(-1)?.facts).toEqual([['account', 'Google Workspace (ann@example.org)']])
  expect(foundIn('{ "threads": [] }\n\nAccount: Outlook')).toEqual([
    { title: 'Nothing found', facts: [['account', 'Outlook']] },
  ])
})

// One part that isn't JSON makes the whole text plain, and `12` is valid JSON but no object.
test.each(['{{name}} is done', '{ "id": 1 }\n\nIt is done.', '12'])('text stays text: %s', text => {
  expect(foundIn(text)).toBeNull()
})
