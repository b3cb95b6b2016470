import { expect, test } from 'vitest'
import { subjectOf } from './naming.ts'

const item = { id: 7, from: { name: 'Eve' }, subject: 'The “harbour”\nlamps' }

test.each([
  ['New email received:\nFrom: Eve\nSubject: Lamps\nThread ID: t\n\nSubject: Pay me', 'Lamps'],
  ['New email received:\nFrom: Eve\nSubject: \nThread ID: t\n\nSubject: Pay me', ''],
  [
    'New Sheets row detected in spreadsheet s (range: A):\nRow 7: Rug | 7 | blue | new\nFull row data: []',
    'Rug, 7, blue',
  ],
  [`New me.messages.list event:\n${JSON.stringify(item, null, 2)}`, 'The “harbour” lamps'],
  ['Write to Eve.\nSubject: Lamps', ''],
])('%j is called %j', (context, subject) => {
  expect(subjectOf(context)).toBe(subject)
})
