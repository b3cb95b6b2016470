import type { ProposalDetail } from '../../../../contract/index.ts'
import { fold, withoutHidden } from '../../../frame/text/index.ts'
import type {
  CapabilityDescriptor,
  CapabilityParams,
  DescriptorParam,
  ParamType,
  ReferenceType,
} from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import { quotedValue, type Refusal } from './match.ts'
import { RESOLVERS } from './resolvers.ts'

export type Validation = { readonly params: CapabilityParams } | Refusal

type Converted = { readonly value: unknown } | Refusal
type Converter = (value: unknown, name: string) => Converted

/** The parameters without the words from which references were resolved. */
export const stripRefs = (params: CapabilityParams): CapabilityParams =>
  Object.fromEntries(Object.entries(params).filter(([name]) => !name.endsWith('__ref')))

/**
 * Checks a call as the model wrote it, and turns names into the ids of records. A reference also leaves the words that
 * it was given in, under `<name>__ref`; names that begin with two underscores are the engine's own, which
 * only an approved action has.
 */
export function validateAndResolve(
  descriptor: CapabilityDescriptor,
  raw: CapabilityParams,
  context: DispatchContext,
): Validation {
  const checked: [string, unknown][] = []
  for (const param of descriptor.params) {
    const { name } = param
    const value =
      asOffered(param, raw[name]) ?? (isReference(param.type) && param.mayBeEmpty ? '' : undefined)
    if (value === undefined || value === null || (value === '' && !param.mayBeEmpty)) {
      if (param.required) return { error: `Missing required param '${name}' for '${descriptor.id}'.` }
      continue
    }
    if (param.enum && !param.enum.includes(String(value))) {
      const allowed = param.enum.join(', ')
      return { error: `Param '${name}' must be one of [${allowed}]; got '${quotedValue(String(value))}'.` }
    }
    const converted = convert(param, value, context, Object.fromEntries(checked))
    if ('error' in converted) return converted
    checked.push([name, converted.value])
    if (isReference(param.type)) checked.push([`${name}__ref`, value])
  }
  const declared = new Set(descriptor.params.map(param => param.name))
  for (const [key, value] of Object.entries(raw)) {
    if (key.startsWith('__') && context.approved) checked.push([key, value])
    else if (!declared.has(key))
      return { error: `Unknown param '${quotedValue(key)}' for '${descriptor.id}'.` }
  }
  return { params: Object.fromEntries(checked) }
}

/** A value as it is offered, even if the model has written it in other capitals. */
function asOffered({ enum: offered, otherwise }: DescriptorParam, value: unknown): unknown {
  if (typeof value !== 'string' || value === '') return value
  return offered?.find(each => fold(each) === fold(value)) ?? otherwise ?? value
}

/** What people call the record that a checked parameter stands for; nothing when it stands for itself. */
export function nameOfReference(
  { name, type }: DescriptorParam,
  params: CapabilityParams,
  context: DispatchContext,
): string | undefined {
  const meant = recordOf({ name, type }, params, context)
  if (!meant || !isReference(type)) return undefined
  const { alike, list } = RESOLVERS[type]
  const others = (alike?.(meant, context) ?? list(context, params)).filter(
    ({ id, name }) => id !== meant.id && name === meant.name,
  )
  if (others.length === 0) return meant.name ?? undefined
  const isTold = meant.about && others.every(({ about }) => about !== meant.about)
  return `${meant.name} (${isTold ? meant.about : `id ${meant.id.slice(0, 8)}`})`
}

/** What a record is about, in the words of others. This is shown to the user, and given to no model. */
export const detailsOfReference = (
  param: DescriptorParam,
  params: CapabilityParams,
  context: DispatchContext,
): readonly ProposalDetail[] => recordOf(param, params, context)?.details ?? []

/** The record that a checked parameter stands for, if it stands for one. */
function recordOf(
  { name, type }: Pick<DescriptorParam, 'name' | 'type'>,
  params: CapabilityParams,
  context: DispatchContext,
) {
  const wanted = params[name]
  if (!isReference(type) || wanted === undefined) return undefined
  const { get, list } = RESOLVERS[type]
  return get ? get(String(wanted), context) : list(context, params).find(({ id }) => id === wanted)
}

/**
 * The agents whose work is quoted in the names of a call's records. A task, for example, is named after its request.
 */
export const workQuoted = (
  { params: declared }: CapabilityDescriptor,
  params: CapabilityParams,
  context: DispatchContext,
): string => declared.flatMap(param => recordOf(param, params, context)?.workOf ?? []).join(' ')

/** The same, and those whose work the chief may repeat in the call. */
export const workTold = (
  descriptor: CapabilityDescriptor,
  params: CapabilityParams,
  context: DispatchContext,
): string =>
  [...new Set([workQuoted(descriptor, params, context), context.workOf].join(' ').split(' '))]
    .filter(Boolean)
    .join(' ')

const isReference = (type: ParamType): type is ReferenceType => type in RESOLVERS

function convert(
  param: DescriptorParam,
  value: unknown,
  context: DispatchContext,
  resolved: CapabilityParams,
): Converted {
  const { name, type } = param
  if (!isReference(type)) return CONVERTERS[type](value, name)
  if (typeof value !== 'string') return { error: `Param '${name}' must be a string reference.` }
  const found = RESOLVERS[type].find(value, param, context, resolved)
  if ('error' in found) return found
  // The user has approved exactly this record, and not another one that fits by now.
  if (context.approved && found.id !== value) {
    return { error: `What was approved for '${name}' no longer exists. Nothing was done.` }
  }
  return { value: found.id }
}

const BOOLEANS = new Map<unknown, boolean>([
  [true, true],
  ['true', true],
  [false, false],
  ['false', false],
])

const TIME = /^\s*([01]?\d|2[0-3]):([0-5]\d)\s*$/

const CONVERTERS: Readonly<Record<Exclude<ParamType, ReferenceType>, Converter>> = {
  string: (value, name) =>
    typeof value === 'string'
      ? // The user has to see all that they are asked about.
        { value: withoutHidden(value) }
      : { error: `Param '${name}' must be a string.` },
  number(value, name) {
    const read = typeof value === 'string' && value.trim() ? Number(value) : value
    return Number.isFinite(read) ? { value: read } : { error: `Param '${name}' must be a number.` }
  },
  boolean(value, name) {
    const read = BOOLEANS.get(value)
    return read === undefined ? { error: `Param '${name}' must be a boolean.` } : { value: read }
  },
  object: (value, name) =>
    typeof value === 'object' ? { value } : { error: `Param '${name}' must be an object.` },
  time(value, name) {
    const [, hour, minute] = TIME.exec(String(value)) ?? []
    return hour && minute
      ? { value: `${hour.padStart(2, '0')}:${minute}` }
      : { error: `Param '${name}' must be a time of day in 24 hours, such as "9:30" or "17:30".` }
  },
  stringArray(value, name) {
    const list: unknown[] = Array.isArray(value) ? value : [value]
    if (list.every(item => typeof item === 'string')) return { value: list }
    const example = '["https://example.com/a","https://example.com/b"]'
    const given = JSON.stringify(value).slice(0, 200)
    return { error: `Param '${name}' must be a JSON array of strings, e.g. ${example} — got ${given}.` }
  },
}
