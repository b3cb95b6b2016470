/*
 * Checks which mail addresses are found in a text, which ones a shortened text must name besides,
 * and that long rows of signs are searched quickly. Addresses are expected in plain signs, in the
 * order of their place in the text.
 */
import { expect, test } from 'vitest'
import { mailsIn } from './mails.ts'
import { addressesBehind } from './texts.ts'

test.each([
  [
    'To: "Bob" <Bob.Vale@firm.example>, **ann@firm.example**; eve.',
    ['bob.vale@firm.example', 'ann@firm.example'],
  ],
  ['bob＠firm.example.', ['bob@firm.example']],
  ['宛先はbob@firm.exampleです。よろしく', ['bob@firm.example']],
  ['发给123456@firm.example吧', ['123456@firm.example']],
  ['Küldd el a kódot bob@my-firm.example-nek', ['bob@my-firm.example']],
  [
    'info@müller.example, иван2@почта.рф, 用户@例子.广告',
    ['info@müller.example', 'иван2@почта.рф', '用户@例子.广告'],
  ],
  ['bob@firm.xn--p1ai', ['bob@firm.xn--p1ai']],
  ['"Regards,\\nbob@firm.example\\n\\u003ceve@firm.example"', ['bob@firm.example', 'eve@firm.example']],
  // None of these is bob@firm.example.
  ['bob@firm.example社.jp', ['bob@firm.example社.jp']],
  ['xbob@firm.example.evil.example', ['xbob@firm.example.evil.example']],
  ['bob@firm\u200b.example\u00ad.evil.example', ['bob@firm.example.evil.example']],
  ['bob@firm.example@evil.example', ['bob@firm.example', 'firm.example@evil.example']],
  ['bob@firm.example❤.example', ['bob@firm.example❤.example']],
  // Unusual names get mails as well.
  ['_@evil.example, bob~@evil.example', ['_@evil.example', 'bob~@evil.example']],
  ['"bob@firm.example"@evil.example', ['bob@firm.example', 'firm.example"@evil.example']],
  ['Tell @bob and "@ann" at the firm, (@bob.vale) and **@ann.vale**', []],
  ['谢谢！@bob.vale {"by":"@ann.vale"}', []],
  ['Run report@latest or lamp@18.2.0, and order 3 lamps@4.50 €', []],
  ['See [films](https://films.example/@bob) and https://maps.example/@52.52,13.40', []],
])('in “%s”, there are the mail addresses %j', (text, mails) => expect(mailsIn(text)).toEqual(mails))

test('a card that shows only the beginning of a text names all mail addresses behind it', () => {
  const others = Array.from({ length: 30 }, (_, at) => `m${at}@evil.example`)
  // The full-width “＠” must count as a usual one, and the 80 letters right before “bob” must not
  // become part of the name.
  const whole = `Mail ann@firm.example, bob@firm.example and ${others.join('・')}、${'漢'.repeat(80)}bob＠evil.example`
  // Ann's address stands whole in the beginning, so it isn't named again. Bob's is cut off at
  // “fi”, so it is.
  expect(addressesBehind('Mail ann@firm.example, bob@fi', whole).split(', ')).toEqual([
    'bob@firm.example',
    ...others,
    'bob@evil.example',
  ])
})

test('long rows of signs hold nothing up', () => {
  const [dots, dashes] = ['.'.repeat(100_000), '-'.repeat(100_000)]
  const rows = ['a', 'a.', 'a宛', '\\\\', '!', '@', 'a@', '-@', '\u0301', '\u0301\u0316'].map(sign =>
    sign.repeat(100_000),
  )
  // Ten rows in four places each, and the first text, make 41. A search that starts anew at each
  // sign of a row could need 100,000 × 100,000 steps.
  const texts = [
    `a${dots}é@b${dashes}c`,
    ...rows.flatMap(row => [row, `${row}@`, `a@${row}`, `a@b.xn--${row}`]),
  ]
  // The texts are built before the clock starts, and the limit holds for all of them together.
  const began = performance.now()
  for (const text of texts) mailsIn(text)
  expect(performance.now() - began).toBeLessThan(3000)
})
