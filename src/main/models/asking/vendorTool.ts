import type { MCPTool } from '../../../contract/index.ts'
import { clip } from '../../frame/text/index.ts'
import type { ToolSelection } from './adapters/index.ts'
import { isObject, type Given as Schema } from './objectIn.ts'

/** The longest description that every vendor takes. */
const LONGEST = 1024

export interface VendorTool {
  readonly offered: MCPTool
  /** What a model has chosen, with the tool's own names. */
  readonly chosen: (input: ToolSelection['toolInput']) => ToolSelection
}

/**
 * A tool in the one form that every vendor takes, since a single one that breaks a vendor's rules costs the whole list. Of
 * its schema, what all of them know is left; the rest is told in descriptions.
 */
export function vendorTool(tool: MCPTool, index: number): VendorTool {
  const { name, description, inputSchema } = tool
  const fields = renamedFields()
  return {
    offered: {
      ...tool,
      name: `${name.replace(/\W/g, '_').slice(0, 50)}_${index}`,
      description: clip(description || name, LONGEST),
      inputSchema: plainSchema(inputSchema, fields.shownAs),
    },
    chosen: input => ({ toolName: name, toolInput: fields.restored(input) as Schema }),
  }
}

/** Fields under names that no vendor refuses, such as `top` for `$top`. */
function renamedFields() {
  const own = new Map<string, string>()
  const shown = new Map<string, string>()

  function shownAs(name: string): string {
    const known = shown.get(name)
    if (known) return known
    const plain =
      name
        .match(/[\w.-]+/g)
        ?.join('_')
        .slice(0, 60) ?? 'field'
    let free = plain
    for (let at = 2; own.has(free); at++) free = `${plain}_${at}`
    own.set(free, name)
    shown.set(name, free)
    return free
  }

  function restored(value: unknown): unknown {
    if (Array.isArray(value)) return value.map(restored)
    if (!isObject(value)) return value
    const fields = Object.entries(value).map(([name, each]) => [own.get(name) ?? name, restored(each)])
    return Object.fromEntries(fields)
  }

  return { shownAs, restored }
}

/** Schemas can lead back to themselves, or describe a whole web page. */
const DEEPEST = 7
const LARGEST = 20_000

/** Describes the input to as many levels as fit into the largest size. */
function plainSchema(root: Schema, shownAs: (name: string) => string): Schema {
  let schema = objectOf(root, shownAs, 2)
  for (let depth = 3; depth <= DEEPEST; depth++) {
    const deeper = objectOf(root, shownAs, depth)
    if (JSON.stringify(deeper).length > LARGEST) break
    schema = deeper
  }
  return schema
}

function objectOf(root: Schema, shownAs: (name: string) => string, deepest: number): Schema {
  /** A schema together with the one to which it refers. */
  function resolved(schema: unknown): Schema {
    const { $ref, ...own } = isObject(schema) ? schema : {}
    if (typeof $ref !== 'string' || !$ref.startsWith('#')) return own
    const names = $ref.split('/').slice(1).map(decodeURIComponent)
    const found = names.reduce<unknown>((place, name) => isObject(place) && place[name], root)
    return { ...(isObject(found) && found), ...own }
  }

  /** A schema with all parts that must hold as well. If there is only one alternative, that is such a part, too. */
  function whole(schema: unknown, depth: number): Schema {
    const { allOf, anyOf, oneOf, ...own } = resolved(schema)
    if (depth > deepest) return own
    const choices = [anyOf, oneOf].flatMap(listOf).filter(choice => resolved(choice).type !== 'null')
    const parts = [...listOf(allOf), ...(choices.length === 1 ? choices : [])]
    const all = parts.map(part => whole(part, depth + 1)).reduce(combined, own)
    return choices.length > 1 ? { ...all, anyOf: choices } : all
  }

  /**
   * Makes one object of all alternatives. It has the fields of each, and requires only those that all of them require.
   */
  function joined(schema: unknown, depth: number): Schema {
    const { anyOf, ...own } = whole(schema, depth)
    if (!anyOf || depth > deepest) return own
    const choices = listOf(anyOf).map(choice => joined(choice, depth + 1))
    const [first = [], ...others] = choices.map(({ required }) => listOf(required))
    const required = first.filter(name => others.every(list => list.includes(name)))
    return combined(own, { ...choices.reduce(combined, {}), required })
  }

  function object({ properties = {}, required }: Schema, depth: number): Schema {
    const fields = Object.entries(properties as Schema)
    const needed = fields.filter(([name]) => listOf(required).includes(name))
    return {
      type: 'object',
      properties: Object.fromEntries(
        fields.map(([name, schema]) => [shownAs(name), plain(schema, depth + 1)]),
      ),
      ...(needed.length > 0 && { required: needed.map(([name]) => shownAs(name)) }),
    }
  }

  /** What has no parts costs little, and says what to write. */
  function simple(schema: unknown): Schema {
    const [type = 'object', ...others] = typesOf(resolved(schema))
    return others.length > 0 || type === 'object' || type === 'array' ? {} : { type }
  }

  function plain(schema: unknown, depth: number): Schema {
    if (depth > deepest) return simple(schema)
    const given = whole(schema, depth)
    const types = typesOf(given)
    const description = describe(given)
    const choices =
      types.length > 0 ? types.map(type => ({ ...given, type, description: '' })) : listOf(given.anyOf)
    if (choices.length > 1) return { ...description, anyOf: choices.map(each => plain(each, depth + 1)) }
    const [type] = types
    if (type === 'object') return { ...description, ...object(joined(schema, depth), depth) }
    if (type === 'array') return { ...description, type, items: plain(given.items, depth + 1) }
    const words = wordsOf(given)
    return {
      ...description,
      ...(type && { type }),
      ...(words.every(isText) && words.length > 0 && { enum: words }),
    }
  }

  return object(joined(root, 0), 0)
}

const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])
const isText = (value: unknown): value is string => typeof value === 'string'

const TYPES = ['string', 'number', 'integer', 'boolean', 'array', 'object']

/** Some descriptions have types of their own, such as "any". */
function typesOf(schema: Schema): readonly string[] {
  const named = [schema.type]
    .flat()
    .filter(isText)
    .filter(type => TYPES.includes(type))
  if (named.length > 0) return named
  if (schema.properties) return ['object']
  if (schema.items) return ['array']
  const words = wordsOf(schema)
  return words.length > 0 && words.every(isText) ? ['string'] : []
}

/** The only values that there are, if there are few. */
const wordsOf = (schema: Schema): readonly unknown[] => [
  ...new Set('const' in schema ? [schema.const] : listOf(schema.enum).filter(value => value !== null)),
]

/** What the first says comes before what the other says. Both have their fields. */
function combined(one: Schema, other: Schema): Schema {
  const [ours, theirs] = [one, other].map(({ properties }) => (isObject(properties) ? properties : {}))
  const shared = Object.keys({ ...ours }).filter(name => theirs && name in theirs)
  // Alternatives often differ in a word that says which of them it is.
  const both = shared.flatMap(name => {
    const { const: _, ...field } = (ours?.[name] ?? {}) as Schema
    const words = [ours?.[name], theirs?.[name]].flatMap(each => (isObject(each) ? wordsOf(each) : []))
    return words.length > 0 ? [[name, { ...field, enum: words }]] : []
  })
  return {
    ...other,
    ...one,
    ...(one.properties || other.properties
      ? {
          properties: { ...theirs, ...ours, ...Object.fromEntries(both) },
        }
      : {}),
    required: [...listOf(one.required), ...listOf(other.required)],
  }
}

/** What some vendors know and others refuse. */
const TOLD = ['format', 'pattern', 'default', 'minimum', 'maximum', 'maxLength', 'maxItems']

function describe(schema: Schema): Schema {
  const words = wordsOf(schema)
  const told = [
    schema.description,
    ...TOLD.filter(name => name in schema).map(name => `${name}: ${JSON.stringify(schema[name])}`),
    words.every(isText) ? '' : `one of ${JSON.stringify(words)}`,
  ].filter(text => isText(text) && text)
  return told.length > 0 ? { description: clip(told.join('. '), LONGEST) } : {}
}
