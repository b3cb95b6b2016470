import { agreeTo, listAgreedRecipients } from '../../../agentWork/serviceActions/index.ts'
import { getWorkflowSteps, listWorkflows } from '../../../agentWork/workflows/index.ts'
import { DEFAULT_WS_ID } from '../../../frame/storage/index.ts'
import { listUserMessagesWith } from '../../../records/conversations/index.ts'
import { listNamedConnections } from '../../../services/connections/index.ts'
import {
  hasStrayAddress,
  isSpellable,
  leadsInside,
  mailsIn,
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
const THEIR_MAIL = 'You haven’t named this mail address yourself: I have it from what others wrote.'

/** By turn: the sites whose pages were opened without asking, once for each page. */
const chosen = new WeakMap<Heard, readonly string[]>()

/** Why the user is asked about the addresses that a call names: one can carry away what the chief knows. */
export function doubtOfAddresses(
  { id, emit, params: declared }: CapabilityDescriptor,
  params: CapabilityParams,
  { heard }: DispatchContext,
): string | undefined {
  if (!heard) return undefined
  if (mailsKept(id, params, heard).length > 0) {
    return id === PROFILE ? THEIR_MAIL : `${THEIR_MAIL} Each run would use it.`
  }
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

const PROFILE = 'profile.update'

/** The mail addresses of others that a call would keep where nobody knows later whose word it was. */
const mailsKept = (id: string, params: CapabilityParams, heard: Heard): string[] =>
  id === PROFILE || id.startsWith('workflow.')
    ? unnamedMailsIn(Object.values(stripRefs(params)).join('\n'), heard)
    : []

/** Once a card has shown them, the user isn't asked about them again. */
export function agreeToMails(id: string, params: CapabilityParams, { heard }: DispatchContext): void {
  if (heard) agreeTo(mailsKept(id, params, heard))
}

/**
 * The mail addresses in a text that others have written, and the user has neither named nor agreed to. One of them may have given a
 * stranger's for that of somebody whom the user knows. What stands in a workflow was written or approved by the user.
 */
export function unnamedMailsIn(text: string, { fromUser, now, before, mailsBefore = [] }: Heard): string[] {
  const read = mailsIn([...now, ...before, ...mailsBefore].join('\n'))
  // Where a blank is missing, the words before and after it seem to belong to it.
  const theirs = mailsIn(text).filter(mail =>
    read.some(written => written.includes(mail) && !/[\p{L}\p{N}]$/u.test(written.split(mail)[0] ?? '')),
  )
  if (theirs.length === 0) return []
  const accounts = listNamedConnections(DEFAULT_WS_ID).map(({ alias }) => alias)
  const steps = listWorkflows().flatMap(({ id }) => getWorkflowSteps(id))
  const instructions = steps.map(({ instructionTemplate }) => instructionTemplate)
  const own = [
    ...fromUser,
    ...accounts,
    ...instructions,
    ...listUserMessagesWith('@'),
    ...listAgreedRecipients(),
  ]
  const known = new Set(own.flatMap(mailsIn))
  return theirs.filter(mail => !known.has(mail))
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
