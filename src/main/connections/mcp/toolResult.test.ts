/*
 * Lays each row's partial result over an empty, successful one and compares the exact text that
 * `extractText` makes of it, so a row names only what matters to it.
 */
import { expect, test } from 'vitest'
import { extractText, type McpToolResult } from './toolResult.ts'

const image = { type: 'image', data: 'iVBORw0KGgo=', mimeType: 'image/png' }
const file = { type: 'resource', resource: { uri: 'repo://a.md', text: '# Lamps' } }

test.each<[string, Partial<McpToolResult>, string]>([
  ['its texts', { content: [{ type: 'text', text: 'a' }, image, { type: 'text', text: 'b' }] }, 'a\nb'],
  ['a file’s text', { content: [{ type: 'text', text: 'Found.' }, file] }, 'Found.\n# Lamps'],
  ['its data', { structuredContent: { total: 2 } }, '{\n  "total": 2\n}'],
  ['the names of what has no text', { content: [image] }, '[image image/png]'],
  ['nothing', {}, '[]'],
  [
    'an error',
    { isError: true, content: [image, { type: 'text', text: 'No such page' }] },
    'Error: No such page',
  ],
  ['an error without words', { isError: true }, 'Error: MCP tool returned an error'],
])('of a tool’s result one reads %s', (_, result, text) => {
  // The row is spread last and wins over the defaults. The row with `{}` keeps the empty
  // `content`, whose joined text is '', and so reads '[]'.
  expect(extractText({ content: [], isError: false, ...result })).toBe(text)
})
