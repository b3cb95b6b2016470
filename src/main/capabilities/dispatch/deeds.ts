import { clip, fold } from '../../text/index.ts'
import {
  type CapabilityDescriptor,
  type CapabilityEffect,
  type CapabilityParams,
  effectOf,
} from '../catalogue/index.ts'
import type { Deed, DispatchContext } from '../context.ts'
import { type DispatchOutcome, refused } from './outcomes.ts'
import { detailsOf, stripRefs } from './params.ts'

const ENDINGS: Partial<Record<CapabilityEffect, 'started' | 'opened'>> = {
  shows: 'opened',
  starts: 'started',
}

/** What it comes to when an action has been carried out to its last step. */
export const endingOf = (descriptor: CapabilityDescriptor) => ENDINGS[effectOf(descriptor)] ?? 'done'

const MAX_VALUE = 80

/** What an action changes or begins, in words; nothing where it only reads or opens something. */
export function deedOf(
  descriptor: CapabilityDescriptor,
  params: CapabilityParams,
  context: DispatchContext,
): string | undefined {
  const isLeft = descriptor.steps.at(-1)?.handoff
  if (!isLeft && ['reads', 'shows'].includes(effectOf(descriptor))) return undefined
  const things = detailsOf(descriptor, params, context).map(({ label, value }) => {
    const thing = clip(value.replace(/\s+/g, ' ').trim(), MAX_VALUE)
    return label === 'No longer true' ? `no longer “${thing}”` : thing
  })
  const [title] = descriptor.title.split(' / ')
  return [title, things.filter(Boolean).join(', ')].filter(Boolean).join(': ')
}

/** What is added counts as the same under the same name: small models change the rest when they repeat themselves. */
function keyOf(descriptor: CapabilityDescriptor, params: CapabilityParams): Omit<Deed, 'asked'> {
  const { id } = descriptor
  const all = JSON.stringify(Object.entries(stripRefs(params)).toSorted(([a], [b]) => a.localeCompare(b)))
  if (effectOf(descriptor) !== 'adds') return { id, params: all }
  return { id, params: fold(typeof params.name === 'string' ? params.name : all) }
}

export const noteDeed = (
  descriptor: CapabilityDescriptor,
  params: CapabilityParams,
  asked: CapabilityParams,
  { deeds }: DispatchContext,
): unknown => deeds?.push({ ...keyOf(descriptor, params), asked: JSON.stringify(asked) })

const alreadyDone = (id: string): DispatchOutcome => ({
  ...refused(
    id,
    `'${id}' was carried out in this turn already. It was not run a second time: go on, or tell the user what was done.`,
  ),
  isRepeated: true,
})

/** What can't be done because it is done, such as cancelling a task once more, must not read as failed. */
export function refuseDone(
  descriptor: CapabilityDescriptor,
  raw: CapabilityParams,
  { deeds = [] }: DispatchContext,
): DispatchOutcome | null {
  const { id, params } = keyOf(descriptor, raw)
  const asked = JSON.stringify(raw)
  const isDone = deeds.some(deed => deed.id === id && (deed.asked === asked || deed.params === params))
  return isDone ? alreadyDone(id) : null
}

/**
 * Refuses what this turn has done already. It may be wanted again once something else has changed in between. What an
 * earlier turn has done is not even proposed to somebody who only says thanks.
 */
export function refuseRepeated(
  descriptor: CapabilityDescriptor,
  params: CapabilityParams,
  { deeds = [], earlierDeeds = [], isUnwanted, approved }: DispatchContext,
  told: string | undefined,
): DispatchOutcome | null {
  if (isUnwanted && earlierDeeds.some(earlier => earlier === told)) {
    const message = `'${descriptor.id}' was carried out earlier in this conversation, exactly so, and this message asks for nothing to be done. Answer it in plain text.`
    return { ...refused(descriptor.id, message), isRepeated: true }
  }
  const deed = keyOf(descriptor, params)
  const last = deeds.findLastIndex(({ id, params }) => id === deed.id && params === deed.params)
  if (last < 0 || approved || isWantedAgain(effectOf(descriptor), deed, deeds.slice(last + 1))) return null
  return alreadyDone(deed.id)
}

/**
 * Why the user is asked before something is added that an earlier turn has added: more often that is a mistake of the
 * model's than their wish. A fact about the user is only noted.
 */
export function whyAddedAgain(
  descriptor: CapabilityDescriptor,
  deed: string | undefined,
  { earlierDeeds = [], approved }: DispatchContext,
): string | undefined {
  const isAdded = effectOf(descriptor) === 'adds' && descriptor.id !== 'profile.update'
  if (!isAdded || approved || !earlierDeeds.some(earlier => earlier === deed)) return undefined
  return 'I have done the very same in this conversation already.'
}

/** Whoever hires Zoe, then Otto, then Zoe again has lost count. */
function isWantedAgain(effect: CapabilityEffect, deed: Omit<Deed, 'asked'>, since: readonly Deed[]): boolean {
  if (effect === 'adds') return false
  return since.some(({ id }) => effect !== 'starts' || id !== deed.id)
}
