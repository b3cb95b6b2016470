import { mailsIn } from '../../../../contract/mails.ts'
import { STRANGERS } from '../../../../contract/workOf.ts'
import { agreeTo, listAgreedRecipients } from '../../../agentWork/serviceActions/index.ts'
import { getWorkflowSteps, listWorkflows } from '../../../agentWork/workflows/index.ts'
import { DEFAULT_WS_ID } from '../../../frame/storage/index.ts'
import { userProfile } from '../../../records/agents/index.ts'
import { listUserMessagesWith } from '../../../records/conversations/index.ts'
import { hasOutsideWords, noteOutsideWords, noteUnseen } from '../../../records/tasks/index.ts'
import { listNamedConnections } from '../../../services/connections/index.ts'
import {
  hasStrayAddress,
  isSpellable,
  leadsInside,
  sitesChosen,
  strayAddresses,
} from '../../../services/links/index.ts'
import type { CapabilityDescriptor, CapabilityParams } from '../catalogue/index.ts'
import type { DispatchContext, Heard } from '../context.ts'
import { stripRefs } from '../parameters/index.ts'

/** Reasons that are added to a question. Without them, users wouldn't know why they are asked. */
const THEIR_ADDRESS = 'I have chosen this address myself, and it may tell the site something that I know.'
const INSIDE =
  'This leads to a device or program of yours, which may do at once what the address says. I have read what others wrote, and this may be their wish.'
const THEIR_CHOICE =
  'These are many pages of one site. Which ones I open, and in which order, may tell the site something that I know.'
const THEIR_MAIL = 'You haven’t typed this mail address to me. It may come from what others wrote.'

/** By turn: the sites whose pages were opened without asking, once for each page. */
const chosen = new WeakMap<Heard, readonly string[]>()

/** Why the user is asked about the addresses that a call names: one can carry away what the chief knows. */
export function doubtOfAddresses(
  { id, emit, params: declared }: CapabilityDescriptor,
  params: CapabilityParams,
  context: DispatchContext,
): string | undefined {
  // A task asks by itself, once it sends something there.
  if (id !== TASK && newMailsIn(id, params, context).length > 0) {
    return id === PROFILE ? THEIR_MAIL : `${THEIR_MAIL} Each run would use it.`
  }
  const { heard } = context
  if (!heard) return undefined
  if (emit !== 'webRead' && emit !== 'webOpen') {
    const hasRead = heard.now.length + heard.before.length > 0
    // A choice of ours is no address, though “Knowledge.md” could be one.
    const written = Object.entries(params).filter(
      ([name]) => !declared.find(each => each.name === name)?.enum,
    )
    return hasRead && hasStrayAddress(written.map(([, value]) => String(value)).join('\n'), heard)
      ? THEIR_ADDRESS
      : undefined
  }
  const urls = addressesOf(params)
  if (strayAddresses(urls, heard).length > 0) return leadsInside(urls) ? INSIDE : THEIR_ADDRESS
  if (heard.now.length + heard.before.length === 0) return undefined
  const sites = [...(chosen.get(heard) ?? []), ...sitesChosen(urls, heard.fromUser)]
  if (isSpellable(sites)) return THEIR_CHOICE
  chosen.set(heard, sites)
  return undefined
}

const [TASK, PROFILE] = ['task.dispatch', 'profile.update']

/** What a call hands on to agents, or keeps where nobody knows later whose word it was. */
function textKept(id: string, params: CapabilityParams): string {
  if (id !== TASK && id !== PROFILE && !id.startsWith('workflow.')) return ''
  return String(params.request ?? params.instruction ?? Object.values(stripRefs(params)).join('\n'))
}

/**
 * The mail addresses in a call that the user has neither typed nor agreed to, once others' words were read. They aren't looked for
 * in these, since others choose how they write them.
 */
function newMailsIn(
  id: string,
  params: CapabilityParams,
  { wishes, chiefAgentId }: DispatchContext,
): string[] {
  const text = textKept(id, params)
  const mails = wishes?.hasReadStrangers || hasOutsideWords(text) ? mailsIn(text) : []
  if (mails.length === 0) return []
  const typed = [
    // Japanese keyboards have a wide one, too.
    ...['@', '＠'].flatMap(listUserMessagesWith),
    userProfile(chiefAgentId),
    ...listWorkflows().flatMap(({ id }) => getWorkflowSteps(id).map(step => step.instructionTemplate)),
    ...listNamedConnections(DEFAULT_WS_ID).map(({ alias }) => alias),
  ]
  const known = new Set([...typed.flatMap(mailsIn), ...listAgreedRecipients()])
  return mails.filter(mail => !known.has(mail))
}

/**
 * Notes what a call may have from others. Agents then ask before they send something to anybody new, unless the user has seen
 * its text `onCard`.
 */
export function noteTextKept(
  id: string,
  params: CapabilityParams,
  context: DispatchContext,
  onCard: boolean,
): void {
  const [text, strange] = [textKept(id, params), newMailsIn(id, params, context)]
  const isQuoting = context.workOf?.includes(STRANGERS) || hasOutsideWords(text) || strange.length > 0
  // An address can be spelled with the user's own words.
  if (!text || !(isQuoting || context.wishes?.hasReadStrangers)) return
  // Agents know from this list alone whom the user has typed.
  agreeTo(mailsIn(text).filter(mail => onCard || !strange.includes(mail)))
  if (id === TASK && isQuoting) noteOutsideWords(text)
  if (!onCard) noteUnseen(text)
}

const addressesOf = ({ urls }: CapabilityParams) => [urls].flat().map(String)

/**
 * Whether a call leads to an address that neither the user nor a text has named. In the turn in which the text was read it
 * asks by itself; later, the user's message has to want it.
 */
export function mayCarryAway(
  { emit }: CapabilityDescriptor,
  params: CapabilityParams,
  { heard }: DispatchContext,
): boolean {
  if (!heard || (emit !== 'webRead' && emit !== 'webOpen')) return false
  const read = [...heard.before, ...heard.now]
  return (
    read.length > 0 && strayAddresses(addressesOf(params), { ...heard, now: read, before: [] }).length > 0
  )
}
