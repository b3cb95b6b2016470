/*
 * Checks that cut text ends on whole letters, also with emoji and Devanagari vowel signs.
 */
import { expect, test } from 'vitest'
import { clip, firstPart } from './index.ts'

test('a cut leaves no half letter', () => {
  expect(['a😀', 'री', 'कारी'].map(text => firstPart(text, text.length - 1))).toEqual(['a', '', 'का'])
  expect(clip('रीमाको चिठी', 3)).toBe('री…')
  expect(firstPart('कार', 2)).toBe('का')
})
