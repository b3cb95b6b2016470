import { createHash } from 'node:crypto'
import { calledIn, onlyCalledIn, partsOfName } from '../../../../contract/called.ts'
import type { Agent, ChiefActionRecord } from '../../../../contract/index.ts'
import { clip, fold, isMentioned } from '../../../frame/text/index.ts'
import { listAgents } from '../../../records/agents/index.ts'
import {
  type CapabilityDescriptor,
  type CapabilityEffect,
  type CapabilityParams,
  type EmitKind,
  effectOfCapability,
} from '../catalogue/index.ts'
import type { Deed, DispatchContext } from '../context.ts'
import { stripRefs, type Validation, workTold } from '../parameters/index.ts'
import { type DispatchOutcome, refusedOutcome } from './outcomes.ts'
import { paramsForUser } from './params.ts'

const ENDINGS: Partial<Record<CapabilityEffect, 'started' | 'opened'>> = {
  shows: 'opened',
  starts: 'started',
}

/** How an action has ended if all its steps were carried out. */
export const endingOf = (descriptor: CapabilityDescriptor) =>
  ENDINGS[effectOfCapability(descriptor)] ?? 'done'

const MAX_VALUE = 80

/** What an action changes or begins, in words; nothing where it only reads or opens something. */
export function deedOf(
  descriptor: CapabilityDescriptor,
  params: CapabilityParams,
  context: DispatchContext,
): Pick<ChiefActionRecord, 'deed' | 'whole' | 'workOf'> | undefined {
  const isLeft = descriptor.steps.at(-1)?.handoff
  if (!isLeft && ['reads', 'shows'].includes(effectOfCapability(descriptor))) return undefined
  const details = paramsForUser(descriptor, params, context).filter(({ value }) => value.trim())
  const things = details.map(({ label, value }) => {
    const thing = value.replace(/\s+/g, ' ').trim()
    // Something that is removed is told in full.
    return label === 'No longer true' ? `no longer “${thing}”` : clip(thing, MAX_VALUE)
  })
  const [title] = descriptor.title.split(' / ')
  const deed = [title, things.join(', ')].filter(Boolean).join(': ')
  const whole = details.flatMap(({ label, value, present }) => [
    `${label}: ${value}`,
    ...(present ? [`Before: ${present}`] : []),
  ])
  const holdsMore = whole.length > details.length || things.some(thing => thing.endsWith('…'))
  const workOf = workTold(descriptor, params, context)
  return {
    deed,
    ...(workOf && { workOf }),
    ...(holdsMore && { whole: whole.join('\n') }),
  }
}

const ON_THE_WEB: readonly (EmitKind | undefined)[] = ['webRead', 'webOpen', 'webSearch']

/** What the web was asked for. The user reads it beside the action: it can tell others something. */
export function soughtBy(
  descriptor: CapabilityDescriptor,
  params: CapabilityParams,
  context: DispatchContext,
): Pick<ChiefActionRecord, 'sought'> {
  if (!ON_THE_WEB.includes(descriptor.emit)) return {}
  const [{ value = '' } = {}] = paramsForUser(descriptor, params, context)
  return { sought: value.replace(/^https?:\/\/(?:www\.)?|\/$/gm, '').replaceAll('\n', ', ') }
}

/** A value in a form in which small differences in writing don't count. */
const plain = (value: unknown): unknown =>
  typeof value === 'string'
    ? fold(value).replace(/[\p{P}\s]+$/u, '')
    : Array.isArray(value)
      ? value.map(plain)
      : value

/**
 * A text that is equal for two calls which do exactly the same. If something is added, only its name counts: small
 * models change the rest when they repeat themselves.
 */
export function sameAs(descriptor: CapabilityDescriptor, params: CapabilityParams): string {
  const isNamed = effectOfCapability(descriptor) === 'adds' && typeof params.name === 'string'
  const what = isNamed ? [['name', params.name]] : Object.entries(stripRefs(params))
  const all = what.map(([name, value]) => `${name}=${JSON.stringify(plain(value))}`).toSorted()
  const { id } = descriptor
  return createHash('sha256')
    .update(JSON.stringify([id, all]))
    .digest('base64url')
    .slice(0, 16)
}

/**
 * A task that the model gives to nobody is for the agent whom the user's message names, if it is one alone. “Yes” and
 * “Thanks” name nobody: then it is still the one to whom the same task was given, or was to be given, before. What the
 * request still names is what it is about: “a mail with this Text” isn't for the “Text Assistant”, who may have no access.
 */
export async function withAgentNamed(
  descriptor: CapabilityDescriptor,
  checked: Validation,
  { workspaceId, triggeringMessage, approved, wishes }: DispatchContext,
): Promise<Validation> {
  if (descriptor.id !== 'task.dispatch' || approved || 'error' in checked || checked.params.agent) {
    return checked
  }
  const givenTo = (agent: string) => ({ ...checked.params, agent })
  const hired = listAgents(workspaceId).filter(({ privilegedRoles }) => privilegedRoles.length === 0)
  const earlier = hired.map(({ id }) => ({ id, state: wishes?.earlier(sameAs(descriptor, givenTo(id))) }))
  const named = onlyCalledIn(triggeringMessage, hired)
  const request = String(checked.params.request)
  const isTheirs =
    named && !isSubject(named, triggeringMessage, request) && !(await isOnlyMentioned(named, request, wishes))
  const agent =
    (isTheirs ? named : undefined) ??
    earlier.find(({ state }) => state === 'open') ??
    earlier.find(({ state }) => state)
  return agent ? { params: givenTo(agent.id) } : checked
}

/** The model may write “our marketing figures” where the user has written “our Marketing figures”. */
function isSubject(agent: Pick<Agent, 'name'>, message: string, request: string): boolean {
  const isIn = (text: string) => (part: string) => isMentioned(fold(part), fold(text))
  const called = [agent.name, ...partsOfName(agent.name)].find(isIn(message))
  return Boolean(calledIn(request, [agent]) || (called && isIn(request)(called)))
}

/**
 * “Mail Bob what Mira wrote” isn't for Mira, who may have no access to mails, nor is all of “Have Mira write the offer, and
 * enter the lunch in my calendar”. A small model that names nobody can't tell.
 */
const isOnlyMentioned = async (
  { name }: Pick<Agent, 'name'>,
  request: string,
  wishes: DispatchContext['wishes'],
) =>
  wishes?.isSmallModel === false &&
  (await wishes.judge('isForAgent', `a task for the agent ${name}`, request)) === false

const alreadyDone = (id: string): DispatchOutcome => ({
  ...refusedOutcome(
    id,
    `'${id}' was carried out in this turn already. It was not run a second time: go on, or tell the user what was done.`,
  ),
  left: 'already done',
})

/** For an action that the user agrees to twice: in words, and with the button of the question. */
export const approvedMeanwhile = (id: string): DispatchOutcome => ({
  ...refusedOutcome(
    id,
    'The user has pressed APPROVE for this meanwhile, which has it done. It was not run a second time.',
  ),
  left: 'already done',
})

/** `from` is the agent whom the model hasn't named, and who has had the same task before. */
export const unwantedOutcome = (id: string, from = ''): DispatchOutcome => ({
  ...refusedOutcome(
    id,
    `The user’s latest message doesn’t want this${from && ` from ${from}`}, or it is done already. It was not run. Answer that message.${from && ' If they want somebody else to do it, name that agent.'}`,
  ),
  left: 'not wanted',
})

/**
 * Answers "done" for actions that have had their effect before, such as cancelling a task again. They must not look
 * like failures.
 */
export function refuseDone(
  descriptor: CapabilityDescriptor,
  raw: CapabilityParams,
  { deeds = [] }: DispatchContext,
): DispatchOutcome | null {
  const { id } = descriptor
  const asked = JSON.stringify(raw)
  const isDone = deeds.some(
    deed => deed.id === id && (deed.asked === asked || deed.sameAs === sameAs(descriptor, raw)),
  )
  return isDone ? alreadyDone(id) : null
}

/** Refuses what this turn has done already. It may be wanted again once something else has changed in between. */
export function refuseRepeated(
  descriptor: CapabilityDescriptor,
  same: string,
  { deeds = [], approved }: DispatchContext,
): DispatchOutcome | null {
  const { id } = descriptor
  const last = deeds.findLastIndex(deed => deed.sameAs === same)
  if (last < 0 || approved || isWantedAgain(effectOfCapability(descriptor), id, deeds.slice(last + 1)))
    return null
  return alreadyDone(id)
}

/**
 * Whether an action can be meant again. If another one comes in between, a second start can be; adding the same thing
 * again is a mistake of the model.
 */
function isWantedAgain(effect: CapabilityEffect, id: string, since: readonly Deed[]): boolean {
  if (effect === 'adds') return false
  return since.some(deed => effect !== 'starts' || deed.id !== id)
}
