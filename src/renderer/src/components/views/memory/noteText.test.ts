/*
 * Checks how a note's file is turned into what people read: readableNote removes the scaffolding,
 * belowTitle a repeated title, and withoutLinks the parts that only hold links.
 */
import { expect, test } from 'vitest'
import { belowTitle, readableNote, withoutLinks } from './noteText.ts'

/**
 * Builds a file in the layout of saved notes. The default facts and the connections are the very
 * fillers that readableNote removes.
 */
const file = (task: string, summary: string, facts = '- (none extracted)', head = '') =>
  `---\n${head}taskId: manual\nagent: Ana\ntags:\n  - manual\n---\n
## Task\n\n${task}\n
## Summary\n\n${summary}\n
## Key Facts\n\n${facts}\n
## Connections\n\n- (no connections yet)\n
## Tags\n\n#manual  #user-note`

/**
 * Has a Summary heading and a rule of its own, so cutting at the first of either would go wrong.
 * The echo has to be found by comparing two halves of equal length.
 */
const own = 'Lamps\n\n## Summary\n\nWarm white.\n\n---\n\nNo more.'

test.each([
  ['what the user wrote stands there once', file(own, own), own],
  [
    'a result keeps its parts, and loses the empty ones',
    file('Count the otters', 'Seven.', '- They sleep'),
    '## Task\n\nCount the otters\n\n## Summary\n\nSeven.\n\n## Key Facts\n\n- They sleep',
  ],
  ['a file from elsewhere is shown whole', '# Ideas\n\n---\n\nOne', '# Ideas\n\n---\n\nOne'],
])('%s', (_, text, expected) => {
  expect(readableNote(text)).toEqual({ text: expected, superseded: false })
})

test('only its front matter says that a note no longer holds', () => {
  expect(readableNote(file('a', 'b', 'c', 'superseded: true\n')).superseded).toBe(true)
  // Here the words stand in the task, below the head, and mustn't count.
  expect(readableNote(file('superseded: true', 'b')).superseded).toBe(false)
})

test('a title isn’t repeated, unless it is all there is', () => {
  expect(belowTitle('Lamps\n\nWarm white.', 'Lamps')).toBe('Warm white.')
  expect(belowTitle('Lamps', 'Lamps')).toBe('Lamps')
})

test('what a note leads to stands apart from what it tells', () => {
  const text =
    '## Summary\n\nSee [[Lamps]].\n\n## Connections\n\n- [[Lamps]]\n- [[Old loans]]\n\n## Supersedes\n\n[[a_b]]'
  // The link within a sentence stays in the text; only sections made up entirely of links are
  // taken out.
  expect(withoutLinks(text)).toEqual({
    text: '## Summary\n\nSee [[Lamps]].',
    parts: [
      { caption: 'Connections', links: ['Lamps', 'Old loans'] },
      { caption: 'Supersedes', links: ['a_b'] },
    ],
  })
})
