/*
 * These tests check how the chief's own words are told apart from the user's in what the
 * microphone has heard. Each gives the heard text and the sentences of the reply to `withoutEcho`
 * or `callIn`, and compares what is left. The first two tables share one reply, while the later
 * cases bring their own, since there it matters how much of it has been heard already.
 */
import { expect, test } from 'vitest'
import { callIn, withoutEcho } from './echo.ts'

const spoken = [
  'The lamp costs fifty euros, as you have said. Stop.',
  'On the 4th of May.',
  'Die Größe ist gut.',
  'このランプは赤いです。',
]

// In "The lamb costs …", seven words in a row match, which is more than the 4.5 that nine words
// need, and one misheard word doesn't save the sentence. "No, on the 5th of May." scores only 3,
// four matches less the wrong day, and stays because at least 4 are needed.
test.each([
  ['the lamp costs', ''],
  ['The lamb costs fifty euros as you have said', ''],
  ['as you have said. Yes, do that.', 'Yes, do that.'],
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
  // The reply contains "Stop." itself, yet a bare "Stop!" still counts. If no call is found, the
  // result is `undefined` and not an empty string.
  expect(callIn(heard, spoken)).toBe(call)
})

// The order of the sentences matters. Once "Is it on the 4th of May?" is recognised, no words of
// the reply are left, so "The 4th." after it is the user's.
test.each([
  [['Is it on the 4th of May?'], 'Is it on the 4th of May? The 4th.', 'The 4th.'],
  [['It is late.', 'Otto or Mira?'], 'It is late. Otto or Mira? Otto.', 'Otto.'],
  [['Done. Monday or Tuesday?'], 'Done. Monday or Tuesday? Tuesday.', 'Tuesday.'],
  [['Monday? Or Tuesday? Monday is free.'], 'Monday? Or Tuesday? Monday. Monday is free.', ''],
  [['Done.', 'Monday or Tuesday?'], 'Done, Monday or Tuesday? Tuesday.', 'Tuesday.'],
  [['Yes.', 'Shall I send it?'], 'Yes. Shall I send it? No.', 'No.'],
  [['I’ll delete the draft.', 'OK?'], "I'll delete the draft. Okay?", ''],
  [['I’ll delete the draft.', 'Okay?'], 'I’ll delete the draft. Okay? Okay.', 'Okay.'],
  [['Shall I send it?', 'Yes.'], 'Yes. And then call Bob.', 'And then call Bob.'],
  [['Yes or no?'], 'Yes.', 'Yes.'],
  [['Shall I send it?', 'No problem.', 'Shall I print it?'], 'No problem. Shall I print it? No.', 'No.'],
  [['It is late.', 'Is that okay?'], 'It is late. Is that. Okay.', 'Okay.'],
  // What the chief says next is known before it is heard.
  [
    ['Shall it be Monday or Tuesday?', 'I have time on both days.'],
    'Shall it be Monday or Tuesday? Tuesday.',
    'Tuesday.',
  ],
  // The user has answered while the chief went on.
  [
    ['Shall it be Monday or Tuesday?', 'On Monday you have a meeting, and on Tuesday you are free.'],
    'Shall it be Monday or Tuesday? Tuesday. On Monday you have a meeting, and on Tuesday you are free.',
    '',
  ],
  [
    ['月曜日と火曜日のどちらがいいですか？', '月曜日は会議がありますが、火曜日は空いています。'],
    '月曜日と火曜日のどちらがいいですか？火曜日。月曜日は会議がありますが、火曜日は空いています。',
    '',
  ],
])('once the chief has said %j, its words are the user’s answer, and not before', (said, heard, own) => {
  expect(withoutEcho(heard, said)).toBe(own)
})

test('where only its last word was heard, whoever repeats that answers', () => {
  const question = 'Shall it be Monday or Tuesday?'
  expect(withoutEcho('Tuesday?', [question], true)).toBe('')
  // The first "Tuesday?" is taken for the end of the question, which the chief says only once, so
  // the short sentence after it is kept.
  expect(withoutEcho('Tuesday? Tuesday.', [question], true)).toBe('Tuesday.')
})

test('a reply that repeats itself at its end is its own echo, all of it', () => {
  const reply = 'Your dentist is on Tuesday at nine. Shall I remind you on Tuesday at nine?'
  // "on Tuesday at nine" stands in the reply twice. The first sentence has to be matched to the
  // first place, which leaves eight words to come; matched to the second, it would leave none, and
  // the question would pass for the user's answer.
  expect(withoutEcho(reply, [reply])).toBe('')
  expect(withoutEcho(`${reply} On Tuesday.`, [reply])).toBe('On Tuesday.')
})
