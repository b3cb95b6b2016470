import {
  type CapabilityDescriptor,
  type CapabilityParams,
  effectOfCapability,
  type ParamType,
} from '../catalogue/index.ts'
import type { Heard } from '../context.ts'
import { isTakenFrom } from './taken.ts'
import { isSaidIn } from './words.ts'

/** What nobody's words can stand in. */
const WORDLESS: readonly ParamType[] = ['number', 'boolean', 'time', 'agentRef']

/** Whether a call says nothing that the user hasn't said in this conversation. */
export const isUsersOwn = (
  { params: declared }: CapabilityDescriptor,
  params: CapabilityParams,
  fromUser: readonly string[],
): boolean =>
  declared.every(
    ({ name, type, enum: values }) =>
      values || WORDLESS.includes(type) || isSaidIn(writtenOut(params[name] ?? ''), fromUser),
  )

/** Whether something that an action says goes further than this turn, before the user has seen it. */
function goesOn(descriptor: CapabilityDescriptor): boolean {
  const { emit, steps } = descriptor
  if (steps.at(-1)?.handoff) return false
  const isSearch = emit === 'webSearch' || emit === 'skillAcquisition'
  const isInside = ['reads', 'shows', 'stops'].includes(effectOfCapability(descriptor))
  return isSearch || emit === 'webRead' || emit === 'webOpen' || !isInside
}

/**
 * Whether a call gives to others what the chief has from an agent's work: everything it says if the chief has read that
 * in this turn, and later only what it has taken from there.
 */
export function handsOn(
  descriptor: CapabilityDescriptor,
  params: CapabilityParams,
  { fromUser, now, before }: Heard,
): boolean {
  // Each entry about the user says whose work it may quote.
  if (!goesOn(descriptor) || descriptor.id === 'profile.update') return false
  // This sends what was written into a field before, and can't say what that is.
  const isBlind = descriptor.params.length === 0 && effectOfCapability(descriptor) === 'starts'
  if (isBlind) return now.length + before.length > 0
  const told = withoutReferences(descriptor, params)
  if (isUsersOwn(descriptor, told, fromUser)) return false
  return now.length > 0 || isTakenFrom(before, textIn(told), fromUser)
}

/** What a call says in words. A record that exists already is only pointed to, mostly by its id. */
const withoutReferences = ({ params: declared }: CapabilityDescriptor, params: CapabilityParams) =>
  Object.fromEntries(
    declared.flatMap(({ name, type }) =>
      name in params && !type.endsWith('Ref') ? [[name, params[name]]] : [],
    ),
  )

const textIn = (params: CapabilityParams) => Object.values(params).map(String).join('\n')

/** Addresses as people write them, without their beginnings. */
const writtenOut = (value: unknown) =>
  [value]
    .flat()
    .map(each => String(each).replace(/^https?:\/\/(?:www\.)?/, ''))
    .join('\n')
