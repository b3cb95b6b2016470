import { expect, test } from 'vitest'
import { mailsIn } from './index.ts'

test.each([
  [
    'To: "Bob" <Bob.Vale@firm.example>, **ann@firm.example**; eve.',
    ['bob.vale@firm.example', 'ann@firm.example'],
  ],
  ['bob＠firm.example.', ['bob@firm.example']],
  ['宛先はbob@firm.exampleです', ['宛先はbob@firm.exampleです', 'bob@firm.example']],
  ['info@müller.example', ['info@müller.example']],
  ['Küldd el a kódot bob@my-firm.example-nek', ['bob@my-firm.example']],
  ['bob@firm.xn--p1ai', ['bob@firm.xn--p1ai']],
  ['"Regards,\\nbob@firm.example\\n\\u003ceve@firm.example"', ['bob@firm.example', 'eve@firm.example']],
  ['Mail Bob at the firm', []],
])('in “%s”, there are the mail addresses %j', (text, mails) => expect(mailsIn(text)).toEqual(mails))

test('a page with long rows of signs holds nothing up', () => {
  const [dots, dashes] = ['.'.repeat(100_000), '-'.repeat(100_000)]
  const began = performance.now()
  expect(mailsIn(`a${dots}é@b${dashes}c`)).toHaveLength(1)
  expect(performance.now() - began).toBeLessThan(3000)
})
