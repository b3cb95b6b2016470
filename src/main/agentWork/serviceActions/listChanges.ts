import type { MCPTool } from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { asOutsideText } from '../../frame/text/index.ts'
import { type Input, isRecord, type Offer } from './action.ts'
import type { JobSoFar } from './job.ts'
import { askWithAnswers, taskForModel } from './reading.ts'
import { fitToShape, type Shape } from './services/shaped.ts'
import { haveModelTakeTool, Unchosen } from './takeTool.ts'

/** A change to a list, for services that only accept the whole of it, such as an event's guests. */
interface ListChange {
  readonly comes: readonly unknown[]
  readonly goes: readonly unknown[]
}

const isChange = (value: unknown): value is ListChange =>
  isRecord(value) && 'comes' in value && 'goes' in value

/** The fields with lists that would replace existing ones. */
const replacedBy = (input: Input, present: Input): string[] =>
  Object.keys(input).filter(field => Array.isArray(input[field]) && [present[field] ?? []].flat().length > 0)

/**
 * Has the model say who comes and who goes, with the present list before it: asked to invite one more, it names that one
 * alone, and all others would be gone.
 */
export async function askForListChanges(
  input: Input,
  present: Input,
  { name, inputSchema }: Offer,
  job: JobSoFar,
  signal: AbortSignal,
): Promise<Input> {
  const fields = replacedBy(input, present)
  if (fields.length === 0) return input
  const properties = (inputSchema.properties ?? {}) as Readonly<Record<string, Shape>>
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
  const ask = (...more: string[]) =>
    fillIn(tool, asOutsideText([...lists, ...more].join('\n\n')), job, signal)
  function changedBy(said: Input): Input {
    const [first = '', ...others] = fields
    // Small models leave out what goes without saying.
    const isAlone = others.length === 0 && !(first in said)
    const changes = fields.map(field => {
      const [now, wanted] = [listIn(present, field), listIn(input, field)]
      const given = isAlone ? said : said[field]
      return [field, changeIn(given, { field, now, wanted, shape: properties[field] })]
    })
    return { ...input, ...Object.fromEntries(changes) }
  }
  const said = await ask()
  try {
    return changedBy(said)
  } catch (error) {
    if (!(error instanceof ExplainedError)) throw error
    return changedBy(await ask(`You have said: ${JSON.stringify(said)}`, error.sentence))
  }
}

/** What a model fills in; nothing if it doesn't know how to. */
async function fillIn(tool: MCPTool, lists: string, job: JobSoFar, signal: AbortSignal): Promise<Input> {
  try {
    const { toolInput } = await askWithAnswers(job, (answers, canShorten) =>
      haveModelTakeTool([tool], `${taskForModel(job)}\n\n${lists}${answers}`, job, signal, canShorten),
    )
    return toolInput
  } catch (error) {
    if (error instanceof Unchosen) return {}
    throw error
  }
}

/** What isn't in a list yet, or says more than what is there. */
const newIn = (wanted: readonly unknown[], present: readonly unknown[]): readonly unknown[] =>
  wanted.filter(
    entry => !present.some(known => keyOf(known) === keyOf(entry) && includesRecord(known, entry)),
  )

/** Whether a record says all that another one does. */
export const includesRecord = (whole: unknown, part: unknown): boolean =>
  isRecord(whole) && isRecord(part)
    ? Object.entries(part).every(([name, value]) => includesRecord(whole[name], value))
    : String(whole).toLowerCase() === String(part).toLowerCase()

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

interface List {
  readonly field: string
  readonly now: readonly unknown[]
  /** As the model wanted it before it had seen the present one. */
  readonly wanted: readonly unknown[]
  readonly shape?: Shape
}

/** Small models give the whole list again, or only those who come. Fails where it isn't clear what changes. */
function changeIn(given: unknown, { field, now, wanted, shape }: List): ListChange {
  const said: Partial<ListChange> = Array.isArray(given) ? { comes: given } : (given ?? {})
  const goes = [said.goes].flat().flatMap(each => (each ? [entryFor(each, now, field, shape)] : []))
  const comes = newIn(
    fitToShape([said.comes].flat().filter(Boolean), { ...shape, type: 'array' }) as unknown[],
    now,
  )
  if (comes.length + goes.length > 0) return { comes, goes }
  // Where it says nothing, whoever it wanted there comes, and nobody goes. A new rule for a series would replace the old one.
  const missing = newIn(wanted, now)
  if (missing.some(isRecord)) return { comes: missing.filter(isRecord), goes }
  if (missing.length > 0 || wanted.length < now.length) {
    throw new ExplainedError(`The model didn't say what changes in ${field}. Name each one.`)
  }
  return { comes, goes }
}

/** The entry that a model wants taken out. It names guests by their addresses, too. */
function entryFor(named: unknown, now: readonly unknown[], field: string, shape?: Shape): unknown {
  const found =
    now[Number(named) - 1] ?? now.find(entry => keyOf(entry) === keyOf(fitToShape(named, shape?.items)))
  if (found !== undefined) return found
  throw new ExplainedError(
    `The model wanted to take ${JSON.stringify(named)} out of ${field}, and that isn't there. Say exactly who or what goes.`,
  )
}

export const hasListChanges = (input: Input): boolean => Object.values(input).some(isChange)

/** The fields with complete lists, made of the present ones and their changes. */
export const applyListChanges = (input: Input, present: Input): Input =>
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
  const address = email ?? emailAddress?.address
  return typeof address === 'string' ? address.toLowerCase() : JSON.stringify(entry)
}
