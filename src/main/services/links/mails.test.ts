import { expect, test } from 'vitest'
import { mailsIn, mentions, namesMail } from './index.ts'

test.each([
  // Whether it is mentioned, written, and named.
  ['Mail Bob (Bob@Firm.example).', true, true, true],
  ['Mail bob＠firm.ex\u00adample', true, true, true],
  ['宛先はbob@firm.exampleです', true, true, true],
  ['Mail bob (at) firm [dot] example', true, true, true],
  ['Mail Bob at firm dot example', true, false, true],
  ['Mail bob @ firm.example', true, false, true],
  ['Mail Bob the firm per example', true, false, false],
  ['"text": "Hello\\nbob@firm.example"', true, false, false],
  ['Mail bob@firm.example.org and bob@firm.examples', true, false, false],
  ['Mail Bob at the firm', false, false, false],
])('“%s” has a mail address in it: %s, %s, %s', (text, ...expected) => {
  const mail = 'bob@firm.example'
  expect([mentions(text, mail), mailsIn(text).includes(mail), namesMail(text, mail)]).toEqual(expected)
})

test('mail addresses are found without what stands around them', () => {
  expect(mailsIn('To: "Bob" <Bob.Vale@firm.example>, **ann@firm.example**; eve.')).toEqual([
    'bob.vale@firm.example',
    'ann@firm.example',
  ])
})

test('an address with signs in it is dictated as well', () => {
  const mail = 'bob_the-vale+100%@firm.example'
  expect(namesMail('To bob_the-vale+100% at firm dot example', mail)).toBe(true)
})
