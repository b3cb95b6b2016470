/*
 * Checks the order and the ids of notes merged from two folders, and which queries match a note.
 */
import { expect, test } from 'vitest'
import { matches, mergeNotes } from './useNotes.ts'

const note = (id: string, createdAt: string) => ({
  id,
  createdAt,
  filePath: `/${createdAt}/${id}.md`,
  title: 'Supplier prices',
  agentName: 'Mira',
  tags: ['lamps'],
  sizeBytes: 1,
  preview: 'Ask for the 200 price',
})

test('notes of two folders stand in one order, and each id names one of them', () => {
  // Both folders have a note “a”, so the second one's is expected under “project/a”.
  const merged = mergeNotes([note('a', '2026-01-01'), note('b', '2026-01-03')], [note('a', '2026-01-02')])
  expect(merged.map(({ id, ofProject }) => [id, ofProject])).toEqual([
    ['b', false],
    ['project/a', true],
    ['a', false],
  ])
})

test.each([
  ['PRICES', true],
  ['mira 200', true],
  ['lamps', true],
  ['PRÎCES', true],
  ['otter', false],
  ['mira otter', false],
  ['mira quokka', true],
])('the query "%s" finds the note: %s', (query, found) => {
  const { filePath, ...rest } = note('a', '2026-01-01')
  // No field of the note contains “quokka”, so only this index, from words to file paths, can make
  // that query match.
  const fullText = new Map([['quokka', new Set([filePath])]])
  expect(matches({ filePath, ...rest }, query, fullText)).toBe(found)
})
