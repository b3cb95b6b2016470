import { expect, test } from 'vitest'
import { mailsIn, mentions } from './index.ts'

test.each([
  ['Mail Bob (Bob@Firm.example).', true, true],
  ['Mail bob＠firm.ex\u00adample', true, true],
  ['宛先はbob@firm.exampleです', true, true],
  ['Mail bob (at) firm (dot) example', true, false],
  ['"text": "Hello\\nbob@firm.example"', true, false],
  ['Mail bob@firm.example.org and bob@firm.examples', true, false],
  ['Mail Bob at the firm', false, false],
])('in “%s”, a mail address is mentioned: %s, and written: %s', (text, isMentioned, isWritten) => {
  const address = 'bob@firm.example'
  expect([mentions(text, address), mailsIn(text).includes(address)]).toEqual([isMentioned, isWritten])
})

test('mail addresses are found without what stands around them', () => {
  expect(mailsIn('To: "Bob" <Bob.Vale@firm.example>, **ann@firm.example**; eve.')).toEqual([
    'bob.vale@firm.example',
    'ann@firm.example',
  ])
})
