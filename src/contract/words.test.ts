/*
 * Pins down how texts in many scripts are compared, searched for words and recognized as orders to
 * stop. Tables pair inputs with expected results, and each row runs as its own test.
 */
import { expect, test } from 'vitest'
import { asksToStop, fold, isMentioned, isOnlyStop, wordsOf } from './words.ts'

test.each([
  ['Straße', 'STRASSE', true],
  ['Café', 'cafe', true],
  ['أحمد', 'احمد', true],
  ['שָׁלוֹם', 'שלום', true],
  ['ｶﾞﾗｽ', 'ガラス', true],
  ['राम', 'रीमा', false],
  ['たいき', 'だいき', false],
  // The same letters in the form that macOS uses for names of files.
  ['だいき', 'だいき'.normalize('NFD'), true],
])('%s and %s are compared as a reader would: %s', (one, other, isSame) => {
  expect(fold(one) === fold(other)).toBe(isSame)
})

test('a letter isn’t found in one that has a mark', () => {
  expect(fold('がくせい')).not.toContain(fold('か'))
  // NFKD splits 김 into three parts, of which the first two are 기, so only recomposing keeps them
  // apart.
  expect(fold('김')).not.toContain(fold('기'))
})

// `isMentioned` doesn't fold its arguments, so rows must be folded already. After राम, the vowel
// sign in रामेशलाई rules out a match, but the ल in रामलाई may begin an ending.
test.each([
  ['pdf', 'this pdf.', true],
  ['form', 'a platform', false],
  ['राम', 'रामलाई भन', true],
  ['राम', 'रामेशलाई भन', false],
  ['राम', 'आराम गर', false],
  ['たいき', '今日たいきに頼む', true],
  ['احمد', 'واحمد', true],
])('whether %s is mentioned in “%s”: %s', (words, text, isThere) => {
  expect(isMentioned(words, text)).toBe(isThere)
})

test('words are whole in any script', () => {
  expect(wordsOf('ランプの販売について')).toEqual(['ランプ', '販売', 'について'])
  expect(wordsOf('राम र चिठी, a letter')).toEqual(['राम', 'चिठी', 'letter'])
})

// `only` expects true from both functions, `first` from `asksToStop` alone, and false from
// neither.
test.each([
  ['Stop!', 'only'],
  ['Stopp, stopp!', 'only'],
  ['Kaelo, halt.', 'only'],
  ['Hey Kaelo, stop!', 'only'],
  ['Aufhören!', 'only'],
  ['Dur!', 'only'],
  ['रुको!', 'only'],
  ['توقف!', 'only'],
  ['توقفت الطابعة', false],
  ['Nein, hör auf!', 'only'],
  ['Arrête !', 'only'],
  ['やめて。', 'only'],
  ['No, stop it now', 'first'],
  ['Hör auf damit!', 'first'],
  ['Wait until Ann has answered', false],
  ['Stop-motion films', false],
  ['Haltestelle', false],
  ['No', false],
  ['', false],
])('"%s" begins with "Stop": %s', (text, asks) => {
  expect(isOnlyStop(text)).toBe(asks === 'only')
  expect(asksToStop(text)).toBe(asks !== false)
})
