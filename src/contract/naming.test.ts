/*
 * Checks the short names that tell runs apart, taken from the text that started them, and the mark
 * that sums up what tasks have done. The first half feeds whole texts to the parsers, the second
 * builds tasks that differ only in the fields that decide the mark.
 */
import { expect, test } from 'vitest'
import { markOfWork, senderOf, subjectOf } from './naming.ts'

const item = {
  id: 7,
  from: { emailAddress: { name: 'Eve', address: 'eve@x.org' } },
  subject: 'The “harbour”\nlamps',
}

// An empty subject stays empty: the one in the mail's body, “Pay me”, must not replace it. Entries
// need the indentation of 2, since only keys right after two spaces are read, which leaves out the
// nested “name” of the sender.
test.each([
  ['New email received:\nFrom: Eve\nSubject: Lamps\nThread ID: t\n\nSubject: Pay me', 'Lamps', 'Eve'],
  ['New email received:\nFrom: Eve\nSubject: \nThread ID: t\n\nSubject: Pay me', '', 'Eve'],
  [
    'New Sheets row detected in spreadsheet s (range: A):\nRow 7: Rug | 7 | blue | new\nFull row data: []',
    'Rug, 7, blue',
    '',
  ],
  [`New me.messages.list event:\n${JSON.stringify(item, null, 2)}`, 'The “harbour” lamps', 'Eve eve@x.org'],
  [
    `New list_issues event:\n${JSON.stringify({ ...item, from: {}, to: { name: 'Bo' } }, null, 2)}`,
    'The “harbour” lamps',
    '',
  ],
  ['Write to Eve.\nSubject: Lamps', '', ''],
])('%j is called %j, and comes from %j', (context, subject, sender) => {
  expect([subjectOf(context), senderOf(context)]).toEqual([subject, sender])
})

/**
 * By default, `changed` is absent, which gives “Only text”. An empty list, as in `read`, gives
 * “Only read” instead.
 */
const task = (meta = {}, more = {}) => ({
  status: 'done' as const,
  meta: { webSearchUsed: false, streaming: false, retries: 0, tokensUsed: 0, ...meta },
  artifactPath: '/w/a.md',
  ...more,
})
const read = task({ changed: [] })
const sent = task({ changed: ['“Create a draft” on “Lunch” was carried out in Gmail.'] })

// Equal deeds are named once, and those of a cancelled task count as long as another task is done.
test.each([
  ['Only text', 'an answer', [task()]],
  ['Only text', 'an answer without a file', [task({}, { artifactPath: null })]],
  ['Only read', 'a look into a service', [read]],
  ['“Create a draft”', 'a change, and another of the kind', [sent, sent]],
  ['“Create a draft”, incomplete', 'a part of the changes', [task({ ...sent.meta, cutOff: 'No more.' })]],
  ['Only text, incomplete', 'half an answer', [task({ cutOff: 'Too long.' })]],
  [undefined, 'what may have been a change', [task({ changed: [], unanswered: 'It may have been sent.' })]],
  [undefined, 'a picture', [task({}, { artifactPath: '/w/a.png' })]],
  [undefined, 'a failure', [task({}, { status: 'error' })]],
  ['Only read', 'a run that has read and written', [read, task()]],
  [
    '“Create a draft”',
    'a run that has sent something before a step was skipped',
    [task(), { ...sent, status: 'cancelled' }],
  ],
] as const)('%s stands beside %s', (mark, _, tasks) => {
  expect(markOfWork(...tasks)).toBe(mark)
})
