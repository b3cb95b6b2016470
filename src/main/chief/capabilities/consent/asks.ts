import { getWorkflowSteps, listWorkflows } from '../../../agentWork/workflows/index.ts'
import { noteOutsideWords } from '../../../records/tasks/index.ts'
import {
  hasStrayAddress,
  isSpellable,
  leadsInside,
  sitesChosen,
  strayAddresses,
} from '../../../services/links/index.ts'
import {
  type CapabilityDescriptor,
  type CapabilityParams,
  effectOf,
  type ParamType,
} from '../catalogue/index.ts'
import type { DispatchContext, Heard } from '../context.ts'
import { INSTEAD, riskOf } from './risks.ts'
import { isTakenFrom } from './strangers.ts'
import { isNamedIn, isSaidIn } from './words.ts'

/**
 * Reasons that are added to a question. Without them, users wouldn't know why they are asked now and weren't before.
 */
const THEIR_WISH = 'I have read what others wrote, and this may be their wish.'
const THEIR_ADDRESS = 'I have chosen this address myself, and it may tell the site something that I know.'
const INSIDE =
  'This leads to a device or program of yours, which may do at once what the address says. I have read what others wrote, and this may be their wish.'

const THEIR_CHOICE =
  'These are many pages of one site. Which ones I open, and in which order, may tell the site something that I know.'

/** By turn: the sites whose pages were opened without asking, once for each page. */
const chosen = new WeakMap<Heard, readonly string[]>()

/**
 * Why the user is asked before an action behind which strangers may stand; nothing when there is no need. Once the
 * chief has read their words in a turn, whatever lasts or leaves asks. In later turns only what brings some of these words
 * along does, and what works on by itself, such as a workflow, unless the user speaks of it.
 */
export function whyAsk(
  descriptor: CapabilityDescriptor,
  params: CapabilityParams,
  context: DispatchContext,
): string | undefined {
  if (descriptor.id === 'task.dispatch' && context.heard && isTaken(params, context.heard)) {
    noteOutsideWords(String(params.request), context.approved)
  }
  if (context.approved || descriptor.gate !== 'none') return undefined
  if (context.doubt) return context.doubt
  if (riskOf(descriptor) === 'address') return whyAskOfAddresses([params.urls].flat().map(String), context)
  return isDoubtful(descriptor, params, context) ? THEIR_WISH : undefined
}

function whyAskOfAddresses(urls: readonly string[], { heard }: DispatchContext): string | undefined {
  if (!heard) return undefined
  if (strayAddresses(urls, heard).length > 0) return leadsInside(urls) ? INSIDE : THEIR_ADDRESS
  if (heard.now.length + heard.before.length === 0) return undefined
  const sites = [...(chosen.get(heard) ?? []), ...sitesChosen(urls, heard.fromUser)]
  if (isSpellable(sites)) return THEIR_CHOICE
  chosen.set(heard, sites)
  return undefined
}

function isDoubtful(
  descriptor: CapabilityDescriptor,
  params: CapabilityParams,
  { heard }: DispatchContext,
): boolean {
  if (!heard || heard.now.length + heard.before.length === 0) return false
  const { id } = descriptor
  const isFresh = heard.now.length > 0
  const risk = riskOf(descriptor)
  if (risk === 'none' || risk === 'address') return false
  if (risk === 'words' && isFresh) {
    // The user has named this fact, but perhaps didn't want it to be removed.
    return params.noLongerTrue !== undefined || !isSaidByUser(params, heard)
  }
  if (isFresh || INSTEAD[id]) return true
  if (risk !== 'other' && !isNamed(params, heard)) return true
  // What a task only writes is seen by the user. What it does in a service is asked about there.
  return id !== 'task.dispatch' && isTaken(params, heard)
}

/** Whether an action brings something along from what strangers wrote, or may carry something to them. */
function isTaken(params: CapabilityParams, heard: Heard): boolean {
  const theirs = [...heard.before, ...heard.now]
  if (theirs.length === 0) return false
  const text = textIn(params)
  const known = [...heard.fromUser, orderOf(params), `It is ${new Date().getFullYear()}.`]
  return isTakenFrom(theirs, text, known) || hasStrayAddress(text, heard)
}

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
  if (emit === 'cuTask' || steps.at(-1)?.handoff) return false
  const isSearch = emit === 'webSearch' || emit === 'skillAcquisition'
  const isInside = ['reads', 'shows', 'stops'].includes(effectOf(descriptor))
  return isSearch || riskOf(descriptor) === 'address' || !isInside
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
  const isBlind = descriptor.params.length === 0 && effectOf(descriptor) === 'starts'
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

/** What a workflow was told to do before it is changed. */
const orderOf = ({ workflow }: CapabilityParams): string =>
  typeof workflow === 'string'
    ? getWorkflowSteps(workflow)
        .map(({ name, instructionTemplate }) => `${name}\n${instructionTemplate}`)
        .join('\n')
    : ''

/** Whether the user has lately spoken of what runs without them, or of the fact that is to go. */
function isNamed({ workflow, noLongerTrue }: CapabilityParams, { fromUser }: Heard): boolean {
  const names = listWorkflows().flatMap(({ id, name }) => (id === workflow ? name : []))
  const lately = fromUser.slice(-3).join('\n')
  return [...names, ...(noLongerTrue === undefined ? [] : [String(noLongerTrue)])].every(name =>
    isNamedIn(name, lately),
  )
}

/** Whether all words of an entry are the user's own. If it is about an agent, they also have to have named that. */
const isSaidByUser = ({ agentName = '', ...words }: CapabilityParams, { fromUser }: Heard) =>
  isSaidIn(Object.values(words).join('\n'), fromUser) && isSaidIn(String(agentName), fromUser)

/** Addresses as people write them, without their beginnings. */
const writtenOut = (value: unknown) =>
  [value]
    .flat()
    .map(each => String(each).replace(/^https?:\/\/(?:www\.)?/, ''))
    .join('\n')

/**
 * What the chief's own memory may keep of an action: each later conversation reads it as the chief's words. So no text that
 * strangers may have dictated, and that the user hasn't seen in a question.
 */
export function ownWordsOf(
  descriptor: CapabilityDescriptor,
  params: CapabilityParams,
  { approved, heard }: DispatchContext,
): CapabilityParams {
  if (approved || !heard || heard.now.length + heard.before.length === 0) return params
  const isTold = (name: string) =>
    descriptor.params.some(
      param => param.name === name && !param.enum && ['string', 'stringArray', 'object'].includes(param.type),
    )
  return Object.fromEntries(
    Object.entries(params).filter(
      ([name, value]) => !isTold(name) || isSaidIn(writtenOut(value), heard.fromUser),
    ),
  )
}
