/*
 * Checks that a stored result is split at the right headings, and that asCode yields one block
 * whatever the code holds.
 */
import { expect, test } from 'vitest'
import { parseOutputSegments } from '../../../shared/markdown/segments.ts'
import { artifactText, asCode } from './artifactText.ts'

const head = '---\ntaskId: 1\nagent: Mira\nagentId: 2\ncreatedAt: 2026-03-05T14:07:09.123Z\n'

test('a stored result is taken apart, whatever it holds', () => {
  // The result repeats the separators, so the split has to stop at the first ones.
  const result = '---\n## Task\n\n## Result\n\nDone'
  const stored = `${head}provider: Ollama\nmodel: small\n---\n\n## Task\n\nCompare\nlamps\n\n## Result\n\n${result}`
  expect(artifactText(stored)).toEqual({
    taskId: '1',
    task: 'Compare\nlamps',
    result,
    agent: 'Mira',
    agentId: '2',
    createdAt: '2026-03-05T14:07:09.123Z',
    madeBy: 'Ollama · small',
  })
  // Here the task holds the result heading itself. Without the request, the task would end after
  // "Continue this report:".
  const request = 'Continue this report:\n\n## Result\n\nThe lamps'
  expect(artifactText(stored.replace('Compare\nlamps', request), request)).toMatchObject({
    task: request,
    result,
  })
  expect(artifactText('# Notes\n\n## Task\n\nx\n\n## Result\n\ny')).toBeNull()
})

// The last case has a run of four backticks, so its fence gets five.
test.each(['let a = 1', '```js\nlet a\n```', '````\n'])('code stays one block: %j', code => {
  expect(parseOutputSegments(asCode(code, 'js'))).toEqual([
    { type: 'code', language: 'js', content: `${code}\n` },
  ])
})
