/*
 * Checks that text counts as a sound's description only if something is removed and no letter or
 * digit remains.
 */
import { expect, test } from 'vitest'
import { isNonSpeechAnnotation } from './transcriber.ts'

test.each([
  ['[BLANK_AUDIO]', true],
  ['(wind blowing)', true],
  ['♪ ♪', true],
  ['*coughs* [Musik].', true],
  ['*', false],
  ['Good. [laughter]', false],
  ['(はい) はい', false],
])('“%s” describes a sound, and isn’t what somebody said: %s', (text, is) => {
  expect(isNonSpeechAnnotation(text)).toBe(is)
})
