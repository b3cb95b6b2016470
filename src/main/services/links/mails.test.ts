import { expect, test } from 'vitest'
import { mailsIn, mentionsMail, namesMail } from './index.ts'

test.each([
  ['Mail Bob (Bob@Firm.example).', true, true],
  ['Mail bob at firm dot example', true, true],
  ['宛先はbob@firm.exampleです', true, true],
  ['"text": "Hello\\nbob@firm.example"', true, false],
  ['Mail bob@firm.example.org and bob@firm.examples', true, false],
  ['Mail Bob at the firm', false, false],
])('in “%s”, a mail address is mentioned: %s, and named: %s', (text, isMentioned, isNamed) => {
  const address = 'bob@firm.example'
  expect([mentionsMail(text, address), namesMail(text, address)]).toEqual([isMentioned, isNamed])
})

test('mail addresses are found without what stands around them', () => {
  expect(mailsIn('To: "Bob" <Bob.Vale@firm.example>, **ann@firm.example**; eve.')).toEqual([
    'bob.vale@firm.example',
    'ann@firm.example',
  ])
})
