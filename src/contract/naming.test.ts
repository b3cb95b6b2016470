import { expect, test } from 'vitest'
import { senderOf, subjectOf } from './naming.ts'

const item = {
  id: 7,
  from: { emailAddress: { name: 'Eve', address: 'eve@x.org' } },
  subject: 'The “harbour”\nlamps',
}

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
