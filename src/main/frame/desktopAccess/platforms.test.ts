/*
 * Checks where a feature counts as supported, and how its refusal is worded.
 */
import { expect, test } from 'vitest'
import { isSupportedHere, unsupportedMessage } from './platforms.ts'

test('a feature of some systems is refused on the others, in a sentence', () => {
  // A missing list and an empty one both mean every system.
  expect(isSupportedHere(undefined, 'linux')).toBe(true)
  expect(isSupportedHere([], 'linux')).toBe(true)
  expect(isSupportedHere(['darwin', 'win32'], 'linux')).toBe(false)
  expect(unsupportedMessage('Opening pages in your browser', ['darwin', 'win32'], 'linux')).toBe(
    'Opening pages in your browser is not available on Linux yet — it currently works on macOS and Windows. Nothing was attempted.',
  )
  // An id without a known name appears in the sentence as it is.
  expect(unsupportedMessage('This', ['darwin'], 'sunos')).toMatch(/^This is not available on sunos yet/)
})
