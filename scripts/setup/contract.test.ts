/*
 * Tests how the types of a contract become the shapes by which received values are checked. Each
 * test writes a small contract into a temporary file, has it read, and compares the channels and
 * records that come out.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { Shape } from '../../src/main/frame/messages/received.ts'
import { readContract } from './contract.ts'

const text = { type: 'text', longest: 200_000 }
const short = { type: 'text', longest: 500 }

// A question mark adds "absent" and null adds "empty", while the rest of the shape stays the same.
// A boolean is expected as a choice of two values, false first.
test.each([
  ['(name: ShortText, note?: string) => void', { name: short, note: { ...text, absent: true } }],
  ['(agentId: string | null) => void', { agentId: { ...short, empty: true } }],
  ['(mode: "a" | "b", isOn: boolean) => void', { mode: oneOf('a', 'b'), isOn: oneOf(false, true) }],
  ['(names: readonly ShortText[]) => void', { names: { type: 'list', of: short } }],
  [
    '(bytes: Uint8Array, all: ReadonlyMap<string, Date>) => void',
    { bytes: native('Uint8Array'), all: native('Map') },
  ],
  ['(value: unknown) => void', { value: { type: 'anything' } }],
])('what the contract says is what is checked: %s', (signature, parameters) => {
  expect(shapesOf(signature).channels).toEqual({ 'a:b': parameters })
})

test('records are read through every way of writing them', () => {
  const { channels, records } = shapesOf(
    '(patch: Partial<Pick<Node, "name" | "inner">> & { more: Record<string, number> }) => void',
    'interface Node { id: string; name: ShortText; inner: readonly Node[]; left: string }',
  )
  // A shape names its record instead of containing it, so the fields have to be looked up in
  // records.
  const recordOf = (shape?: Shape) => (shape?.type === 'record' ? records[shape.record] : undefined)
  const fields = recordOf(channels['a:b']?.patch)?.fields ?? {}
  expect(Object.keys(fields).sort()).toEqual(['inner', 'more', 'name'])
  // Partial has made the name optional, but its limit of 500 is kept.
  expect(fields.name).toEqual({ ...short, absent: true })
  expect(recordOf(fields.more)).toEqual({ fields: {}, others: { type: 'number' } })
  const { inner } = fields
  if (inner?.type !== 'list') throw new Error('It is no list')
  // Node contains a list of Node. Its elements must refer to the same record again, or reading
  // such a type would never end.
  expect(recordOf(inner.of)?.fields.inner).toEqual({ type: 'list', of: inner.of })
})

function shapesOf(signature: string, types = '') {
  const folder = mkdtempSync(join(tmpdir(), 'duvevov-contract-'))
  // Registered before the contract is read, so the folder goes even if reading fails.
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'index.ts')
  // ShortText is a plain string here, yet 500 is expected for it and 200,000 for string: the name
  // makes the difference.
  writeFileSync(file, `type ShortText = string\n${types}\nexport interface Requests { 'a:b': ${signature} }`)
  return readContract(file)
}

function oneOf(...values: unknown[]) {
  return { type: 'oneOf', values }
}

function native(of: string) {
  return { type: 'instance', of }
}
