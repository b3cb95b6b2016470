/*
 * Pins how inputForUser turns an action's input into labelled lines for a question. The table
 * joins weight, label and value of a detail into one string, with "! " before a weighty one, so
 * that order, numbering and marking are compared together. The last test compares the objects
 * themselves, because it is about the present value.
 */
import { expect, test } from 'vitest'
import { inputForUser } from './parameters.ts'

/**
 * 3010 signs, which the question must show uncut and after the recipients.
 */
const long = `Dear Ann,\n${'lamps '.repeat(500)}`
/**
 * Labels count from 1 and these addresses from 0, so guest0 is expected at attendees[1].
 */
const guests = Array.from({ length: 12 }, (_, at) => ({ email: `guest${at}@example.org` }))
/**
 * A list that holds lists is split, while a row of plain cells stays one field: values[1] is
 * "Lamp", 0.
 */
const rows = Array.from({ length: 30 }, (_, at) => ['Lamp', at])

test.each<[string, object, readonly string[]]>([
  [
    'a hidden copy, before the whole text of the mail',
    { message: { subject: 'Hi', body: { text: long }, to: ['ann@example.org'], bcc: ['eve@example.net'] } },
    [
      '! message.to: ann@example.org',
      '! message.bcc: eve@example.net',
      'message.subject: Hi',
      `message.body.text: ${long}`,
    ],
  ],
  [
    'all who are invited',
    { summary: 'Party', attendees: guests },
    [...guests.map(({ email }, at) => `! attendees[${at + 1}].email: ${email}`), 'summary: Party'],
  ],
  [
    'an amount',
    { memo: 'x', transfer: { amount: 5, value: 7 } },
    ['! transfer.amount: 5', 'memo: x', 'transfer.value: 7'],
  ],
  [
    'an address under any name',
    { q: 'x', next: 'https://a.example/b' },
    ['! next: https://a.example/b', 'q: x'],
  ],
  [
    'each of many rows',
    { range: 'A1', values: rows },
    ['range: A1', ...rows.map(([what, count], at) => `values[${at + 1}]: "${what}", ${count}`)],
  ],
  ['a cell that looks like two', { values: [['a", "b', 'c\nd']] }, ['values[1]: "a\\", \\"b", "c\nd"']],
  [
    'what is emptied',
    { note: '', due: null, labels: [] },
    ['note: (empty)', 'due: (empty)', 'labels: (empty)'],
  ],
  [
    'what would turn the order of the letters',
    { turned: 'a\u202eb', 'x\n  bcc': 'c' },
    [String.raw`! "x\n bcc": c`, 'turned: a‹U+202E›b'],
  ],
])('the question shows %s', (_case, input, expected) => {
  const lines = inputForUser(input as never).map(
    ({ label, value, isWeighty }) => `${isWeighty ? '! ' : ''}${label}: ${value}`,
  )
  expect(lines).toEqual(expected)
})

test('what is replaced stands beside what comes in its place, and what stays doesn’t', () => {
  const present = { price: 70, name: 'Lamp', note: 'Ann’s' }
  // The price has a weighty name and brings 70 along beside 80. The name is the same before and
  // after, so it gets no present value.
  expect(inputForUser({ price: 80, name: 'Lamp', note: '' }, present)).toEqual([
    { label: 'price', value: '80', present: '70', isWeighty: true },
    { label: 'name', value: 'Lamp' },
    { label: 'note', value: '(empty)', present: 'Ann’s' },
  ])
})
