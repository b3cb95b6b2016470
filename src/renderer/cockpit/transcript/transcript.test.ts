/*
 * Checks how the entries on show are joined with those read again: the first view, an overlap, a
 * gap, a changed entry and an empty conversation.
 */
import { expect, test } from 'vitest'
import type { Entry } from '../../shared/conversation/entry.ts'
import { withLatest } from './transcript.ts'

/**
 * The end is exclusive: entries(20, 40) gives twenty entries, with the ids "20" to "39".
 */
const entries = (from: number, to: number, text = 'As before'): Entry[] =>
  Array.from({ length: to - from }, (_, index) => ({ id: `${from + index}`, at: '', by: 'user', text }))

test.each([
  ['at first, the last of many', [], entries(0, 40), entries(20, 40)],
  ['what has come since', entries(20, 40), entries(2, 42), entries(20, 42)],
  ['more than is read at a time', entries(0, 20), entries(60, 100), [...entries(0, 20), ...entries(60, 100)]],
  ['a change', entries(0, 9), entries(5, 9, 'Decided'), [...entries(0, 5), ...entries(5, 9, 'Decided')]],
  ['nothing, since a conversation can be empty', [], [], []],
])('the transcript shows %s', (_, shown, latest, expected) => {
  expect(withLatest(shown, latest)).toEqual(expected)
})
