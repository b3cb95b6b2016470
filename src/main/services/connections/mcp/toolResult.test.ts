/*
 * Checks how a tool's result becomes the text that people and models read. Two tables run small
 * results through extractText, the first directly, the second after withRefusal, which marks an
 * error that came as a success. The last test passes random data through withoutFiles first, so
 * that extractText gets only what is left of it. The tests share nothing but constant items.
 */
import { randomBytes } from 'node:crypto'
import { expect, test } from 'vitest'
import { extractText, type McpToolResult, withoutFiles, withRefusal } from './toolResult.ts'

const image = { type: 'image', data: 'iVBORw0KGgo=', mimeType: 'image/png' }
const link = {
  type: 'resource_link',
  name: 'Plan',
  uri: 'https://x.org/plan.pdf',
  mimeType: 'application/pdf',
}
const file = { type: 'resource', resource: { uri: 'repo://a.md', text: '# Lamps' } }

// Data is printed only if no item has text, so beside a picture it comes first and the picture's
// placeholder follows. A blank line inside any one text widens the gaps between all of them.
test.each<[string, Partial<McpToolResult>, string]>([
  [
    'its texts, and what stands between them',
    { content: [{ type: 'text', text: 'a' }, image, link, { type: 'text', text: 'b' }] },
    'a\n[image image/png, not kept]\nPlan: https://x.org/plan.pdf (application/pdf)\nb',
  ],
  [
    'several texts with a gap between them, where they have gaps themselves',
    { content: ['Lamps\n\nID: a1', 'Tax\n\nID: a2'].map(text => ({ type: 'text', text })) },
    'Lamps\n\nID: a1\n\nTax\n\nID: a2',
  ],
  ['a file’s text', { content: [{ type: 'text', text: 'Found.' }, file] }, 'Found.\n# Lamps'],
  ['its data', { structuredContent: { total: 2 } }, '{\n  "total": 2\n}'],
  [
    'its data beside a picture',
    { content: [image], structuredContent: { total: 2 } },
    '{\n  "total": 2\n}\n[image image/png, not kept]',
  ],
  [
    'the names of what has no text',
    { content: [{ type: 'resource', resource: { uri: 'repo://a.png', mimeType: 'image/png' } }] },
    '[resource repo://a.png image/png, not kept]',
  ],
  ['nothing', {}, '[]'],
  [
    'an error',
    { isError: true, content: [image, { type: 'text', text: 'No such page' }] },
    'Error: No such page',
  ],
  ['an error without words', { isError: true }, 'Error: MCP tool returned an error'],
])('of a tool’s result one reads %s', (_, result, text) => {
  expect(extractText({ content: [], isError: false, ...result })).toBe(text)
})

// A row without a reason has to come back unchanged. An error counts if it is the first key, isn't
// empty, and has neither an id nor a true ok beside it; a false ok is enough by itself. A list is
// opened only if its single entry has a single key.
test.each<[answer: unknown, reason?: string]>([
  [{ ok: false, error: 'not_in_channel' }, 'not_in_channel'],
  [{ error: 'Channel not found' }, 'Channel not found'],
  [{ error: { code: 404, message: 'Channel not found' } }, 'Channel not found'],
  [[{ error: 'Channel not found' }], 'Channel not found'],
  ['Error: Chat not found', 'Chat not found'],
  [{ error: null, items: [] }],
  [{ error: {}, items: [] }],
  [{ error: 'Slow', ok: true }],
  [{ id: 7, error: 'Stopped at noon' }],
  [{ error: 'Stopped at noon', id: 7, status: 'queued' }],
  [[{ error: 'Stopped at noon', id: 7 }]],
  ['The error is gone'],
])('of the answer %j, the refusal is %s', (answer, reason) => {
  const text = typeof answer === 'string' ? answer : JSON.stringify(answer)
  const told = withRefusal({ content: [{ type: 'text', text }], isError: false })
  expect(extractText(told)).toBe(reason ? `Error: ${reason}` : text)
  expect(told.isError).toBe(reason !== undefined)
})

test('a text beside data is no refusal', () => {
  // The words alone would match as a refusal, but the prefix is looked at only where no data can
  // be read.
  const content = [{ type: 'text', text: 'Error: The lamp is hot (3 times)' }]
  const told = withRefusal({ content, structuredContent: { issues: [{ id: 7 }] }, isError: false })
  expect(told.isError).toBe(false)
})

test('a file never enters the text, wherever its server has put it', () => {
  const data = randomBytes(300_000).toString('base64')
  const picture = `iVBORw0KGgo${data.slice(0, 80)}`
  const onLines = data.match(/.{1,76}/g)?.join('\n')
  // Near misses: 400 characters are too short for a file, and 2000 dashes are long enough but have
  // no digits or letters.
  const [cursor, dashes] = [data.slice(0, 400), '-'.repeat(2000)]
  const told = (structuredContent: Readonly<Record<string, unknown>>) =>
    extractText({ ...withoutFiles({ content: [], structuredContent }), isError: false })
  for (const file of [data, picture, onLines]) {
    // JSON within JSON: the line break before the file is now a backslash and an n, and the file
    // must still be found right after that letter, without breaking the inner JSON.
    const inWords = JSON.stringify({ file: `Here:\n${file}` })
    const text = told({ name: 'a.png', mimeType: 'image/png', file, inWords })
    expect(text).toMatch(/"name": "a.png"[\s\S]*"image\/png"[\s\S]*characters of a file, not kept/)
    expect(text.length).toBeLessThan(300)
    expect(JSON.parse(JSON.parse(text).inWords).file).toMatch(/^Here:\n\[[\d,]+ characters/)
  }
  expect(told({ cursor, dashes, uri: 'https://x.org/9j/abc' })).toBe(
    JSON.stringify({ cursor, dashes, uri: 'https://x.org/9j/abc' }, null, 2),
  )
})
