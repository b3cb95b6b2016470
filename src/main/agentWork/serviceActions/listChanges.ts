import { ExplainedError } from '../../frame/errors/index.ts'
import { asOutsideText } from '../../frame/text/index.ts'
import type { Input, Offer } from './action.ts'
import type { JobSoFar } from './job.ts'
import { ownWords, withAnswers } from './reading.ts'
import { takeTool } from './takeTool.ts'

/** A change to a list, for services that only accept the whole of it, such as an event's guests. */
interface ListChange {
  readonly comes: readonly unknown[]
  readonly goes: readonly unknown[]
}

const isChange = (value: unknown): value is ListChange =>
  typeof value === 'object' && value !== null && 'comes' in value && 'goes' in value

/** The fields with lists that would replace existing ones. */
const replacedBy = (input: Input, present: Input): string[] =>
  Object.keys(input).filter(field => Array.isArray(input[field]) && [present[field] ?? []].flat().length > 0)

/**
 * Has the model say who comes and who goes, with the present list before it: asked to invite one more, it names that one
 * alone, and all others would be gone.
 */
export async function withListChanges(
  input: Input,
  present: Input,
  { name, inputSchema }: Offer,
  job: JobSoFar,
  signal: AbortSignal,
): Promise<Input> {
  const fields = replacedBy(input, present)
  if (fields.length === 0) return input
  const properties = (inputSchema.properties ?? {}) as Readonly<Record<string, ListSchema>>
  const tool = {
    name: 'change_lists',
    description: `Says what changes in the lists that “${name}” replaces. Whatever isn't named stays.`,
    inputSchema: {
      type: 'object',
      properties: Object.fromEntries(
        fields.map(field => [field, changeSchema(properties[field] ?? { type: 'array' })]),
      ),
      required: fields,
    },
  }
  const lists = fields.map(field => {
    const entries = listIn(present, field).map((entry, at) => `${at + 1}. ${JSON.stringify(entry)}`)
    return [`${field} now:`, ...entries, `${field}, as you wanted it: ${JSON.stringify(input[field])}`].join(
      '\n',
    )
  })
  const taken = await withAnswers(job, (answers, canShorten) =>
    takeTool(
      [tool],
      `${ownWords(job)}\n\n${asOutsideText(lists.join('\n\n'))}${answers}`,
      job,
      signal,
      canShorten,
    ),
  )
  const unsaid = new ExplainedError(
    `The model didn't say what changes in ${fields.join(' and ')}. Name each one.`,
  )
  if (taken?.toolName !== tool.name) throw unsaid
  const [first = '', ...others] = fields
  // Small models leave out what goes without saying.
  const isAlone = others.length === 0 && !(first in taken.toolInput)
  const said: Input = isAlone ? { [first]: taken.toolInput } : taken.toolInput
  const changes = fields.map(field => {
    const now = listIn(present, field)
    const change = changeIn(said[field], now, properties[field])
    const isNothing = change.comes.length + change.goes.length === 0
    if (isNothing && bringsNew(listIn(input, field), now)) throw unsaid
    return [field, change]
  })
  return { ...input, ...Object.fromEntries(changes) }
}

/** Whether somebody is wanted in a list who isn't there yet. */
function bringsNew(wanted: readonly unknown[], present: readonly unknown[]): boolean {
  const known = new Set(present.map(keyOf))
  return wanted.some(entry => !known.has(keyOf(entry)))
}

/** As far as it matters here how a service describes a list. */
interface ListSchema {
  readonly items?: { readonly properties?: Readonly<Record<string, unknown>> }
}

/** An address alone stands for the guest who has it. The services want a record. */
export function asEntry(entry: unknown, { items }: ListSchema = {}): unknown {
  if (typeof entry !== 'string') return entry
  if (items?.properties?.email) return { email: entry }
  return items?.properties?.emailAddress ? { emailAddress: { address: entry } } : entry
}

const changeSchema = (list: object) => ({
  type: 'object',
  properties: {
    comes: { ...list, description: 'Those that are new in it' },
    goes: {
      type: 'array',
      items: { type: 'integer' },
      description: 'The numbers of those that are taken out',
    },
  },
  required: ['comes', 'goes'],
})

const listIn = (whole: Input, field: string): readonly unknown[] =>
  Array.isArray(whole[field]) ? whole[field] : []

function changeIn(given: unknown, present: readonly unknown[], schema?: ListSchema): ListChange {
  const { comes = [], goes = [] } = (given ?? {}) as Partial<ListChange>
  return {
    comes: [comes].flat().map(entry => asEntry(entry, schema)),
    goes: [goes].flat().flatMap(at => present[Number(at) - 1] ?? []),
  }
}

export const hasListChanges = (input: Input): boolean => Object.values(input).some(isChange)

/** The fields with complete lists, made of the present ones and their changes. */
export const withWholeLists = (input: Input, present: Input): Input =>
  Object.fromEntries(
    Object.entries(input).map(([field, value]) => {
      if (!isChange(value)) return [field, value]
      const [goes, comes] = [value.goes, value.comes].map(each => new Set(each.map(keyOf)))
      const stays = listIn(present, field).filter(
        entry => !goes?.has(keyOf(entry)) && !comes?.has(keyOf(entry)),
      )
      return [field, [...stays, ...value.comes]]
    }),
  )

/** What identifies an entry of a list. For guests it is the address, since their answer can change meanwhile. */
function keyOf(entry: unknown): string {
  const { email, emailAddress } = (entry ?? {}) as {
    readonly email?: string
    readonly emailAddress?: { readonly address?: string }
  }
  return (email ?? emailAddress?.address)?.toLowerCase() ?? JSON.stringify(entry)
}
