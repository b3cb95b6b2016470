import { expect, test } from 'vitest'
import { modelOf } from '../../../../test/vendors/models.ts'
import { refusalOf } from '../../../../test/vendors/refusals.ts'
import { vendorTool } from './vendorTool.ts'

const tool = (inputSchema: object, description = 'Does it') => ({
  name: 'do/it',
  description,
  inputSchema: { ...inputSchema },
})

/** Why either vendor refuses a list with this tool in it. */
function refusals({ name, description, inputSchema }: ReturnType<typeof tool>) {
  const models = [modelOf('a')]
  const known = { model: 'a', max_tokens: 9, messages: [] }
  return [
    refusalOf(
      'openai',
      { ...known, tools: [{ function: { name, description, parameters: inputSchema } }] },
      models,
    ),
    refusalOf('anthropic', { ...known, tools: [{ name, description, input_schema: inputSchema }] }, models),
  ].flatMap(refusal => refusal?.[2] ?? [])
}

const text = { type: 'string' }
const BLOCK = {
  type: 'object',
  properties: { text, children: { type: 'array', items: { $ref: '#/$defs/Block' } } },
}

test.each([
  ['no arguments', tool({ type: 'object' }), { properties: {} }],
  [
    'a list of who knows what',
    tool({ properties: { ids: { type: 'array' } } }),
    { properties: { ids: { type: 'array', items: {} } } },
  ],
  [
    'names with signs',
    tool({ properties: { $top: { type: 'integer' }, top: text }, required: ['$top', 'gone'] }),
    { properties: { top: { type: 'integer' }, top_2: text }, required: ['top'] },
  ],
  [
    'a type that there isn’t',
    tool({ properties: { value: { type: 'any', description: 'A cell' } } }),
    { properties: { value: { description: 'A cell' } } },
  ],
  [
    'alternatives',
    tool({
      oneOf: [
        { properties: { kind: { const: 'page' }, page: text }, required: ['kind', 'page'] },
        { properties: { kind: { const: 'table' }, table: text }, required: ['kind', 'table'] },
      ],
    }),
    {
      properties: { kind: { type: 'string', enum: ['page', 'table'] }, page: text, table: text },
      required: ['kind'],
    },
  ],
  [
    'parts elsewhere, and values that may be missing',
    tool({
      allOf: [{ $ref: '#/$defs/Paged' }],
      properties: {
        since: { anyOf: [{ type: 'string', format: 'date' }, { type: 'null' }], description: 'From when' },
      },
      $defs: {
        Paged: { properties: { page: { type: ['integer', 'null'], default: 1 } }, required: ['page'] },
      },
    }),
    {
      properties: {
        page: { type: 'integer', description: 'default: 1' },
        since: { type: 'string', description: 'From when. format: "date"' },
      },
      required: ['page'],
    },
  ],
])('a tool with %s is refused by vendors, and taken in their form', (_what, given, schema) => {
  expect(refusals(given)).not.toEqual([])
  const { offered } = vendorTool(given, 0)
  expect(offered.inputSchema).toEqual({ type: 'object', ...schema })
  expect(refusals(offered)).toEqual([])
})

test('a long description is cut, and a schema within itself comes to an end', () => {
  const { offered } = vendorTool(tool({ ...BLOCK, $defs: { Block: BLOCK } }, 'Long. '.repeat(500)), 3)
  expect(offered.description).toHaveLength(1024)
  expect(refusals(offered)).toEqual([])
})

test('what a model fills in gets the names of the tool back', () => {
  const { chosen } = vendorTool(
    tool({
      properties: {
        $filter: text,
        rows: { type: 'array', items: { properties: { 'E-mail address': text } } },
      },
    }),
    0,
  )
  expect(chosen({ filter: 'x', rows: [{ 'E-mail_address': 'ann@example.org', other: 1 }] })).toEqual({
    toolName: 'do/it',
    toolInput: { $filter: 'x', rows: [{ 'E-mail address': 'ann@example.org', other: 1 }] },
  })
})
