import { expect, test } from 'vitest'
import { mailsIn } from './index.ts'

test.each([
  [
    'To: "Bob" <Bob.Vale@firm.example>, **ann@firm.example**; eve.',
    ['bob.vale@firm.example', 'ann@firm.example'],
  ],
  ['bob＠firm.example.', ['bob@firm.example']],
  ['宛先はbob@firm.exampleです', ['宛先はbob@firm.exampleです', 'bob@firm.example']],
  ['Mail Bob at the firm', []],
])('in “%s”, there are the mail addresses %j', (text, mails) => expect(mailsIn(text)).toEqual(mails))
