import { isByStrangers, isKept, workIn } from '../../../../contract/workOf.ts'
import { DEFAULT_WS_ID } from '../../../frame/storage/index.ts'
import { isLimited, keptFromSome } from '../../../models/asking/index.ts'
import { listAuthors } from '../../../records/agents/index.ts'
import { agentGiven, type CapabilityParams, getDescriptor, handsOn } from '../../capabilities/index.ts'
import { isCapabilityCalledIn } from '../screening/index.ts'
import type { Turn } from './turn.ts'

const QUOTED = 'I am not sure that this is your own wish.'
const KEPT = 'I have read work that only some models may read, and this may hand it on to others.'

/**
 * Whose work stays marked in what the chief notes down: that of strangers, and of agents whose work only some providers may
 * read. With those of all agents, it would forget most of that as soon as one of them is limited.
 */
export function workToKeepMarked({ workOf }: Turn): string {
  const limited = listAuthors(DEFAULT_WS_ID).flatMap(author => (isLimited(author) ? author.id : []))
  return [...workOf].filter(mark => isByStrangers(mark) || isKept(mark, limited)).join(' ')
}

/** Why the user decides: a text may have called for the action, and not the model, or it hands on what is kept. */
export function doubtOfAction(turn: Turn, id: string, params: CapabilityParams): string | undefined {
  const { givenBefore, given, conversation, heard } = turn
  const descriptor = getDescriptor(id)
  if (!descriptor?.read && isCapabilityCalledIn([...givenBefore, ...given], id)) return QUOTED
  // An agent may have its own work, and what the model wasn't given it can't hand on.
  const hasRead = (agent: string) => [...turn.workOf].some(mark => isKept(mark, [agent]))
  const hidden = keptFromSome().filter(agent => agent !== agentGiven(params) && hasRead(agent))
  const [before, now] = [
    conversation.messages.slice(0, conversation.earlier),
    conversation.messages.slice(conversation.earlier),
  ].map(messages => messages.flatMap(({ content }) => workIn(content, hidden)))
  const kept = { fromUser: heard.fromUser, before: before ?? [], now: now ?? [] }
  return descriptor && handsOn(descriptor, params, kept) ? KEPT : undefined
}
