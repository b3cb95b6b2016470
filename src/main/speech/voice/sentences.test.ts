/*
 * Checks the way from a reply's raw text to what is spoken: formatting removed, and sentences cut
 * both from a whole text and from pieces that arrive one by one. The last group ties the two ways
 * of cutting together, as both must give the same sentences. Cut sentences keep their outer white
 * space, so they are trimmed before they are compared.
 */
import { expect, test } from 'vitest'
import { splitSentences } from '../../frame/text/index.ts'
import { cutAsWritten, cutWhole, sanitizeForSpeech } from './sentences.ts'

// A star right after a letter or figure isn't formatting, so 3*4*5 stays whole. Version 1.2.3 has
// the shape of an application's id and is looked up as one; it stays as it is when no application
// has that id.
test.each([
  ['**Bold**, *soft* and `code`.', 'Bold, soft and code.'],
  ['# Plan\nSee [the notes](https://notes.example/a_(b)).', 'Plan See the notes).'],
  ['Run ```sh\nrm -rf *\n``` now', 'Run now'],
  ['- 2 * 3 * 4 is 24 🎉', '2 * 3 * 4 is 24'],
  ['It is version 1.2.3.', 'It is version 1.2.3.'],
  ['3*4*5 is 60, and 2**3**2 is 512.', '3*4*5 is 60, and 2**3**2 is 512.'],
  ['→ …', ''],
  ['| Name | Price |\n|---|--:|\n| Lamp | 3 |', 'Name, Price Lamp, 3'],
])('%j is heard as %j', async (written, heard) => expect(await sanitizeForSpeech(written)).toBe(heard))

test('sentences end at a full stop and white space, not within three stops', () => {
  const text = 'Well... maybe. "No." Then?  Yes!\nA line'
  expect(splitSentences(text)).toEqual(['Well... maybe.', '"No." Then?', 'Yes!', 'A line'])
})

// The bar marks where one piece ends and the next begins. After "3." nothing is given out until
// "50" shows that the stop belongs to a number. A lone backtick at the end is held back, too, as
// it may begin a fence; a fence that never closes is dropped with all that follows it.
test.each([
  ['It costs 3.|50 now. And| more', ['It costs 3.50 now.', 'And more']],
  ['Good |morning.| What n|ext?', ['Good morning.', 'What next?']],
  ['Run this:\n``|`sh\nls. -l.\n``|`\nThen wait.', ['Run this:', 'Then wait.']],
  ['Look. `|``\nhalf. of it.', ['Look.']],
  ['I will\n|\nI have.', ['I will', 'I have.']],
])('while %j is written, each sentence comes once and whole', (pieces, sentences) => {
  const cut = cutAsWritten()
  // The pieces must all be added before the end is asked for, since that empties the tail. The
  // method can be passed on bare because it keeps its tail in a closure.
  const heard = [...pieces.split('|').flatMap(cut.add), ...cut.end()]
  expect(heard.map(each => each.trim())).toEqual(sentences)
})

test.each([
  ['Wait... Really?! Yes.', ['Wait... Really?!', 'Yes.']],
  ['See Fig. 2. Siehe Abb. 3 unten. 4 Lampen.', ['See Fig. 2. Siehe Abb. 3 unten.', '4 Lampen.']],
  [
    'It is in notes.v2.pdf now. See a.example/b?c=d. ',
    ['It is in notes.v2.pdf now.', 'See a.example/b?c=d.'],
  ],
  ['So. \n```js\nf(1. + 2.)\n```\nDone.', ['So.', 'Done.']],
  [
    'Two:\n1. Buy milk\n2. Call Ada. Or Bo.\n- Lamps',
    ['Two:', '1. Buy milk', '2. Call Ada.', 'Or Bo.', '- Lamps'],
  ],
  ['How many? 5. Or 6. Good.', ['How many?', '5. Or 6. Good.']],
  [
    'Wir treffen uns am 3. Januar um 9 Uhr, z. B. bei Dr. Lamp. Bring Äpfel, Öl usw. mit. Gut?',
    ['Wir treffen uns am 3. Januar um 9 Uhr, z. B. bei Dr. Lamp.', 'Bring Äpfel, Öl usw. mit.', 'Gut?'],
  ],
  [
    'Call me Jo. It comes out on 3.4.2027. At 9:30. Lamp & Co. KG pays ca. 50 euros.',
    ['Call me Jo.', 'It comes out on 3.4.2027.', 'At 9:30.', 'Lamp & Co. KG pays ca. 50 euros.'],
  ],
  ['你好。他说：“走吧！”好的。', ['你好。', '他说：“走吧！”', '好的。']],
])('%j is cut in the same places however it comes', (text, sentences) => {
  const trimmed = (cut: string[]) => cut.map(each => each.trim())
  expect(trimmed(cutWhole(text))).toEqual(sentences)
  // Different sizes put the seams in different places: with 1, even the three backticks of a fence
  // come singly.
  for (const size of [1, 2, 3, 5]) {
    const cut = cutAsWritten()
    const pieces = text.match(new RegExp(`[^]{1,${size}}`, 'g')) ?? []
    expect(trimmed([...pieces.flatMap(cut.add), ...cut.end()])).toEqual(sentences)
  }
})
