import { expect, test } from 'vitest'
import { callIn, withoutEcho } from './echo.ts'

const spoken = [
  'The lamp costs fifty euros, as you have said. Stop.',
  'On the 4th of May.',
  'Die Größe ist gut.',
  'このランプは赤いです。',
]

test.each([
  ['the lamp costs', ''],
  ['The lamb costs fifty euros as you have said', ''],
  ['as you have said. Yes, do that.', 'Yes, do that.'],
  ['On the 4th of May. The 4th.', 'The 4th.'],
  ['The lamp costs fifty euros. On the 4th of May.', ''],
  ['The lamp costs fifty euros, as you have said we need forty', 'we need forty'],
  [
    'The lamp costs fifty euros as you The blue boxes are still in the hall by the old stairs',
    'The blue boxes are still in the hall by the old stairs',
  ],
  ['Let me think. The lamp costs', 'Let me think.'],
  ['Tell Carl the lamp costs fifty kroner', 'Tell Carl the lamp costs fifty kroner'],
  ['No, on the 5th of May.', 'No, on the 5th of May.'],
  [
    'Who has said that the lamp costs fifty euros, and when?',
    'Who has said that the lamp costs fifty euros, and when?',
  ],
  ['Stop', 'Stop'],
  ['The lamp costs fifty euros Halt!', 'Halt'],
  ['¡Sí!', '¡Sí!'],
  ['amp cost', 'amp cost'],
  ['Größe', ''],
  ['Öße', 'Öße'],
  ['ランプ', ''],
])('of %j, people have said %j', (heard, own) => {
  expect(withoutEcho(heard, spoken)).toBe(own)
})

test.each([
  ['Stop!', 'Stop!'],
  ['the lamp Hör auf! costs', 'Hör auf'],
  ['the lamp costs', undefined],
  ['Stop it. The lamp costs', 'Stop it.'],
  ['At the bus stop', undefined],
])('in %j somebody calls %j', (heard, call) => {
  expect(callIn(heard, spoken)).toBe(call)
})

test('a reply that repeats itself at its end is its own echo, all of it', () => {
  const reply = 'Your dentist is on Tuesday at nine. Shall I remind you on Tuesday at nine?'
  expect(withoutEcho(reply, [reply])).toBe('')
  expect(withoutEcho(`${reply} On Tuesday.`, [reply])).toBe('On Tuesday.')
})
