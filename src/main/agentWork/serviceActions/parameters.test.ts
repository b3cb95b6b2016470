import { expect, test } from 'vitest'
import { parametersOf } from './parameters.ts'

const long = `Dear Ann,\n${'lamps '.repeat(500)}`
const guests = Array.from({ length: 12 }, (_, at) => ({ email: `guest${at}@example.org` }))

test.each<[string, object, readonly (string | RegExp)[]]>([
  ['nothing', {}, ['(no parameters)']],
  [
    'a hidden copy, before the text of the mail',
    { message: { subject: 'Hi', body: { text: long }, to: ['ann@example.org'], bcc: ['eve@example.net'] } },
    [
      'message.to: "ann@example.org"',
      'message.bcc: "eve@example.net"',
      'message.subject: "Hi"',
      /^message\.body\.text: "Dear Ann,\\nlamps .*"… and 2,850 more characters$/,
    ],
  ],
  [
    'all who are invited',
    { summary: 'Party', attendees: guests },
    [...guests.map(({ email }, at) => `attendees[${at + 1}].email: "${email}"`), 'summary: "Party"'],
  ],
  [
    'as many recipients in one text',
    { body: 'Hi', to: guests.map(({ email }) => email).join(', ') },
    [/^to: "guest0@.*guest11@example\.org"$/, 'body: "Hi"'],
  ],
  [
    'an amount',
    { memo: 'x', transfer: { amount: 5, value: 7 } },
    ['transfer.amount: 5', 'memo: "x"', 'transfer.value: 7'],
  ],
  [
    'an address under any name',
    { q: 'x', next: 'https://a.example/b' },
    ['next: "https://a.example/b"', 'q: "x"'],
  ],
  [
    'whom a mail as it is sent names behind the cut',
    { raw: `To: ann@example.org\n${'X-Mailer: lamps\n'.repeat(50)}Bcc: eve@example.net` },
    [/^raw: "To: ann@example\.org.*"… and \d+ more characters, with eve@example\.net$/],
  ],
  [
    'many rows, shortened',
    { range: 'A1', values: Array.from({ length: 1500 }, (_, at) => ['Lamp', at]) },
    [
      'range: "A1"',
      'values[1]: "Lamp", 0',
      ...Array(11).fill(/^values\[\d+\]/),
      'and 1,488 more in these lists',
    ],
  ],
  [
    'what would pass for another line',
    { note: `a${' '.repeat(300)}bcc: none`, 'x\n  bcc': 'b\n  to: none', turned: 'a\u202eb' },
    ['"x\\n bcc": "b\\n to: none"', /^note: "a "… and 150 more characters$/, 'turned: "a\\u202eb"'],
  ],
])('the question shows %s', (_case, input, expected) => {
  const lines = parametersOf(input as never)
  expect(lines).toEqual(
    expected.map(line =>
      typeof line === 'string'
        ? `  ${line}`
        : expect.stringMatching(new RegExp(line.source.replace('^', '^  '))),
    ),
  )
})
