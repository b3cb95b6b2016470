/*
 * Checks how a text is cut: first into text and blocks of code, then a block into the pieces that
 * are coloured separately. Exact cases fix where the cuts fall, and long inputs fix how large a
 * piece may become. Joining the pieces must give the input again, except where a table's head is
 * repeated.
 */
import { expect, test } from 'vitest'
import { codePieces } from './CodeBlock.tsx'
import { parseOutputSegments } from './segments.ts'

const text = (content: string) => ({ type: 'text', content })
const code = (language: string, content: string) => ({ type: 'code', language, content })

// A blank line stays with the text before it. The nested fence holds its list item together until
// “2.” stands at the margin, and “```a```” opens nothing because more backticks follow in its
// line.
test.each([
  ['', []],
  ['One\n\nTwo\nthree', [text('One\n\n'), text('Two\nthree')]],
  ['a ```py\nx\n``` b', [text('a '), code('py', 'x\n'), text(' b')]],
  ['See:\n```c++\nx\n\ny\n```\nDone', [text('See:\n'), code('c++', 'x\n\ny\n'), text('Done')]],
  ['```\nstill being written', [code('text', 'still being written')]],
  ['````md\n```js\nx\n```\n````\n', [code('md', '```js\nx\n```\n')]],
  ['```js\r\nx\r\n```\r\n', [code('js', 'x\r\n')]],
  [
    '1. Run\n   ```sh\n   a\n\n   b\n   ```\n\n2. Look',
    [text('1. Run\n   ```sh\n   a\n\n   b\n   ```\n\n'), text('2. Look')],
  ],
  ['Use ```a``` and `b`', [text('Use ```a``` and `b`')]],
])('%j', (written, segments) => expect(parseOutputSegments(written)).toEqual(segments))

test.each([
  ['line', 'x'.repeat(1_000_000)],
  ['list', '- One more\n'.repeat(100_000)],
  ['fence in a list', `- ${'```'}\n${'  code\n\n'.repeat(100_000)}`],
])('a %s without an end is cut, and nothing of it is lost', (_, written) => {
  const pieces = parseOutputSegments(written).map(({ content }) => content)
  expect(pieces.join('')).toBe(written)
  // The largest pieces come from the list's code, which is cut at the first line after 50,000
  // letters; the endless line is cut at 20,000.
  expect(Math.max(...pieces.map(({ length }) => length))).toBeLessThan(60_000)
})

test('a long table goes on under its own head', () => {
  const head = '| Lamp | Lumen |\n|---|---|\n'
  const [first, ...others] = parseOutputSegments(
    `They are:\n${head}${'| Arden | 1040 |\n'.repeat(1000)}\n| no table`,
  )
  expect(first?.content).toContain(`They are:\n${head}| Arden`)
  // The 1000 rows of 17 letters are cut whenever a piece has passed 5000, which leaves three
  // pieces after the first. The last line follows a blank one, so it gets no head.
  expect(others.length).toBeGreaterThan(2)
  expect(others.at(-1)?.content).toBe('| no table')
  for (const { content } of others.slice(0, -1)) expect(content.startsWith(`${head}| Arden`)).toBe(true)
})

test.each([
  ['program', 'function lamp() {\n  /* warm\n\n  white */\n}\n\n'.repeat(1000), /^function/],
  ['list without gaps', 'lamp\n'.repeat(5000), /^lamp/],
  ['line', 'lamp;'.repeat(5000), /^/],
])('a long %s is coloured in pieces, and nothing of it is lost', (_, code, beginning) => {
  const pieces = codePieces(code)
  expect(pieces.join('')).toBe(code)
  // A cut after an empty line may add up to three signs for the line breaks to the 5000.
  expect(Math.max(...pieces.map(({ length }) => length))).toBeLessThanOrEqual(5010)
  for (const piece of pieces) expect(piece).toMatch(beginning)
})
