/*
 * Holds `wishOf` to sentences with two verbs: "give me" leaves a look, "give Ada" makes a deed.
 */
import { expect, test } from 'vitest'
import { wishOf } from './index.ts'

test.each([
  ['Find out what both shops say, and tell me which is cheaper', 'look'],
  ['Open the page and give me the price', 'look'],
  ['Read the page and give Ada the price', 'deed'],
])('“%s” wants a %s', (message, wish) => {
  expect(wishOf(message)).toBe(wish)
})
