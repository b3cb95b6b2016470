/*
 * Tests that errors become text without keys, for users as well as for the log, and that the log
 * keeps their causes.
 */
import { expect, test } from 'vitest'
import { asText, ExplainedError, forUser, hideSecret, withoutSecrets } from './index.ts'

// A row without a second text must stay as it is. In “task-force” the `sk-` stands inside a word.
test.each([
  ['Incorrect API key provided: sk-proj-Ab3dEf6hIj9kLmNoPqRs.', 'Incorrect API key provided: ….'],
  ['GET /v1beta/models?key=abc123&pageSize=50 failed', 'GET /v1beta/models?key=…&pageSize=50 failed'],
  ['{"authorization":"Bearer 0123456789abcdef"}', '{"authorization":"Bearer …"}'],
  ['The task-force-of-the-whole-department asks for a key', undefined],
  ['/home/ana/DuvevOV/workspace/agents/9f1c2b3a-77aa-4c51-8f0e-0a9a3d1b2c3d', undefined],
])('a text without its secrets: %s', (text, safe = text) => {
  expect(withoutSecrets(text)).toBe(safe)
})

test('a stored key is hidden from users and from the log, whoever repeats it', () => {
  hideSecret('p@ss word/9')
  // Neither this, with seven characters, nor the next, with only letters and a hyphen, is taken
  // for a key. Otherwise both would be missing from the sentence below.
  hideSecret('refused')
  hideSecret('lm-studio')
  const refused = new ExplainedError('401 p@ss word/9', 'lm-studio refused p@ss word/9.')
  expect(forUser(refused, 'agent:create')).toBe('lm-studio refused ….')
  expect(withoutSecrets(`at https://a.example/?q=${encodeURIComponent('p@ss word/9')}`)).not.toContain('word')
})

test('an error stands in the log with all its causes, and without what libraries hang on it', () => {
  const refused = Object.assign(new Error('refused'), { request: { headers: { cookie: 'session=mine' } } })
  const unreached = new AggregateError([refused, 'no route'], 'both failed')
  const text = asText(new TypeError('not saved', { cause: unreached }))
  expect(text).toMatch(/^TypeError: not saved\nTypeError: not saved\n {4}at .*errors\.test\.ts/)
  expect(text.split('\n').filter(line => line.startsWith('Caused'))).toEqual([
    'Caused by AggregateError: both failed',
    'Caused by Error: refused',
    'Caused by no route',
  ])
  expect(text).not.toContain('session=mine')

  // An error that causes itself would be followed forever if the depth had no limit.
  const circle = new Error('round')
  circle.cause = circle
  expect(asText(circle)).toContain('Caused by Error: round')
})
