import { expect, test } from 'vitest'
import { toldAs } from './pagedLists.ts'

test('a long mail in a list leaves room for the others, and says that it goes on', () => {
  const entries = [{ text: 'Dear all. '.repeat(10_000) }, { text: 'Are you free on Friday?' }]
  expect(toldAs('threads', { entries, hasMore: false })).toEqual({
    threads: [
      { text: expect.stringMatching(/^(Dear all. )+ \[… and 85,000 more characters\. Read this one alone/) },
      entries[1],
    ],
  })
})
