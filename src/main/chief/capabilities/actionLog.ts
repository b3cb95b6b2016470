import { markedInFile } from '../../../contract/workOf.ts'
import { DEFAULT_WS_ID } from '../../frame/storage/index.ts'
import { clip, fold, localMinute } from '../../frame/text/index.ts'
import { appendToAgentFile, listAgents } from '../../records/agents/index.ts'
import {
  type CapabilityDescriptor,
  type CapabilityParams,
  type EmitKind,
  effectOfCapability,
} from './catalogue/index.ts'
import type { DispatchOutcome } from './dispatch/index.ts'

const MEMORY = 'Memory.md'
const SHOWN = 30
const SHOWN_SHORT = 10
const MAX_VALUE = 80
const SECRET_NAME = /key|token|secret|password|passphrase|credential/i
/** So much of an id is enough. */
const ID_LIKE = 8
const ENTRY = /^- \d{4}-\d\d-\d\d \d\d:\d\d — /

/** These only propose something or read a page, so they aren't logged. */
const UNLOGGED: readonly (EmitKind | undefined)[] = ['cuTask', 'browserPage']

/** What these have typed into the user's pages and applications belongs to the user, and isn't logged. */
const TYPING: readonly (EmitKind | undefined)[] = ['browserInteract', 'nativeInteract']

/** What these record or delete has a place of its own. Its words would outlive that here. */
const RECORDING = ['profile.update', 'memory.write', 'memory.delete']

/**
 * Notes in the chief's own memory what it has done, so that it knows in later conversations. `workOf` are agents whose work
 * the call may quote.
 */
export function recordChiefAction(
  chiefAgentId: string,
  descriptor: CapabilityDescriptor | undefined,
  params: CapabilityParams,
  status: DispatchOutcome['status'],
  workOf = '',
): void {
  if (!descriptor || status !== 'done') return
  const { id, title, steps } = descriptor
  const isReading = descriptor.read || (descriptor.readsBack && effectOfCapability(descriptor) === 'reads')
  if (isReading || UNLOGGED.includes(descriptor.emit)) return
  // It isn't known whether the user then did the last step.
  const what = steps.at(-1)?.handoff ? `${title} (the last step was left to the user)` : title
  try {
    const logged = RECORDING.includes(id) ? {} : params
    const told = TYPING.includes(descriptor.emit) ? { ...logged, text: undefined } : logged
    // What an agent was given is its work, too.
    const authors = [workOf, agentGiven(told)].filter(Boolean).join(' ')
    appendToAgentFile(chiefAgentId, MEMORY, formatActionEntry(new Date(), what, told, authors))
  } catch (error) {
    console.warn(`[Chief:memory] could not record ${id}:`, error)
  }
}

/** Takes back what was noted of an action that couldn't begin after all. */
export function recordUnbegun(chiefAgentId: string, what: string, workOf?: string): void {
  if (!chiefAgentId) return
  try {
    const entry = formatActionEntry(new Date(), 'Not begun after all', { what }, workOf)
    appendToAgentFile(chiefAgentId, MEMORY, entry)
  } catch (error) {
    console.warn('[Chief:memory] could not record what has not begun:', error)
  }
}

/** The id of the agent that gets what a call says, if there is one. */
export function agentGiven({ agent, agentName = agent }: CapabilityParams): string | undefined {
  const given = fold(String(agentName ?? ''))
  return listAgents(DEFAULT_WS_ID).find(
    ({ id, name }) => given === fold(name) || (given.length >= ID_LIKE && id.startsWith(given)),
  )?.id
}

/** One line of the log. Where it may quote the work of agents, only the name of the one who got it is for everybody. */
export function formatActionEntry(time: Date, title: string, params: CapabilityParams, workOf = ''): string {
  const shown = Object.entries(params).filter(
    ([name, value]) => !name.startsWith('__') && value !== undefined && value !== null && value !== '',
  )
  const isOpen = ([name]: [string, unknown]) => !workOf || name === 'agent' || name === 'agentName'
  const inWords = (entries: typeof shown) =>
    entries
      .map(([name, value]) => `${name}=${SECRET_NAME.test(name) ? '[withheld]' : oneLine(value)}`)
      .join('; ')
  const quoting = inWords(shown.filter(entry => !isOpen(entry)))
  const details = [inWords(shown.filter(isOpen)), quoting && markedInFile(workOf, quoting)]
    .filter(Boolean)
    .join('; ')
  return `- ${localMinute(time)} — ${title}${details && `: ${details}`}`
}

function oneLine(value: unknown): string {
  const text = typeof value === 'string' ? value : JSON.stringify(value)
  return clip(text.replace(/\s+/g, ' ').trim(), MAX_VALUE)
}

/** The part of the prompt with the chief's latest actions. */
export function actionLogSection(memory: string, isShort = false): string {
  const entries = memory.split(/\r?\n/).filter(line => ENTRY.test(line))
  const latest = entries.slice(isShort ? -SHOWN_SHORT : -SHOWN).join('\n') || '(None recorded yet.)'
  if (isShort) {
    return [
      '## Your recent actions (older conversations included)',
      latest,
      'Before you say that you have no record of something, look here and run memory.search.',
    ].join('\n')
  }
  return [
    '## Your recent actions (recorded by the engine when each one completed — older conversations included)',
    latest,
    'These are things YOU did, in this or earlier conversations. Before telling the user you have no record of something — an entry stamped "via Chief", an agent you set up, a file you changed — check this list and run memory.search; only say you have no record after both come up empty.',
  ].join('\n')
}
