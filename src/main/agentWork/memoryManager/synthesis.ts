import { createHash } from 'node:crypto'
import type { Agent } from '../../../contract/index.ts'
import { getAppPref, setAppPref } from '../../frame/storage/index.ts'
import { asOutsideText, clip } from '../../frame/text/index.ts'
import { isLimited, mayRead, resolveProvider, shownTogether } from '../../models/asking/index.ts'
import { readGlobalMemory, writeGlobalMemory } from '../../records/agents/index.ts'
import { listAnomalyFlags } from '../../records/trust/index.ts'
import { askModel, CALLER } from './ask.ts'
import { entriesOf, isFlagged } from './entries.ts'

/**
 * How many entries are summed up, and how long they may be, so that a model on the user's computer can still read them
 * at once.
 */
const NEWEST = 60
const MAX_LENGTH = 300

/** Preference with the parts of the current summary. Each is stored under the text that it was made of. */
const PARTS = 'memory_synthesised'

interface Part {
  readonly text: string
  /** The agents in this part who may not use every provider. */
  readonly limited: readonly string[]
}

interface Log {
  readonly agent: Agent
  readonly text: string
}

/**
 * Sums up for the chief what agents have noted lately, if that has changed. Agents who may only use some providers get
 * a part of their own.
 */
export async function synthesise(agents: readonly Agent[]): Promise<void> {
  const logs = newestEntries(agents)
  if (logs.length === 0) {
    console.log('[AgentMemoryManager] No clean memory content after filtering — skipping synthesis')
    return
  }
  const known = knownParts()
  const parts: Record<string, Part> = {}
  const failures: unknown[] = []
  for (const shows of groupsOf(logs.map(({ agent }) => agent))) {
    const material = logs
      .filter(({ agent }) => shows.includes(agent))
      .map(({ text }) => text)
      .join('\n\n')
    const source = createHash('sha256').update(material).digest('hex')
    const limited = shows.filter(isLimited).map(({ id }) => id)
    try {
      const text =
        known[source]?.text ?? (await askModel(synthesisPrompt(material), 2000, { agent: null, shows }))
      parts[source] = { text, limited }
    } catch (error) {
      failures.push(error)
      // If no model answers, the earlier summary of these agents stays.
      const former = Object.entries(known).find(([, part]) => part.limited.join() === limited.join())
      if (former) parts[former[0]] = former[1]
    }
  }
  if (JSON.stringify(parts) !== JSON.stringify(known) && Object.keys(parts).length > 0) {
    const head = ['# Global Memory', `*Synthesized ${new Date().toISOString()}*`]
    const texts = Object.values(parts).map(({ text }) => text)
    writeGlobalMemory([...head, '', texts.join('\n\n')].join('\n'))
    setAppPref(PARTS, JSON.stringify(parts))
    console.log('[AgentMemoryManager] Global memory synthesis written')
  }
  if (failures.length > 0) throw failures[0]
}

/**
 * Puts agents into groups that are summed up together. Those whose work the chief's provider may not read are kept
 * apart, so that the chief can still read about the others.
 */
function groupsOf(agents: readonly Agent[]): (readonly Agent[])[] {
  const reader = resolveProvider('tools', { caller: CALLER, agent: null })?.config.id ?? ''
  const { told = [], kept = [] } = Object.groupBy(agents, agent => (mayRead(reader, agent) ? 'told' : 'kept'))
  return [told, kept].flatMap(group => (group.length > 0 ? shownTogether(CALLER, group) : []))
}

/**
 * The parts of the current summary. There are none from earlier versions, which stored only the text that it was made
 * of.
 */
function knownParts(): Readonly<Record<string, Part>> {
  const stored = getAppPref(PARTS) ?? ''
  return stored.startsWith('{') ? JSON.parse(stored) : {}
}

/** The summary without the parts about agents whose work may not be told. */
export function globalMemoryFor(mayTell: (agentId: string) => boolean): string {
  const hidden = Object.values(knownParts()).filter(({ limited }) => !limited.every(mayTell))
  return hidden.reduce((memory, { text }) => memory.replace(text, () => ''), readGlobalMemory())
}

/** The newest entries of all agents together, in blocks by agent. */
function newestEntries(agents: readonly Agent[]): Log[] {
  const flags = listAnomalyFlags('open')
  const logs = agents.map(agent => ({
    agent,
    entries: entriesOf(agent).filter(entry => !isFlagged(entry, agent, flags)),
  }))
  const newest = new Set(
    logs
      .flatMap(({ entries }) => entries)
      .toSorted((a, b) => b.at - a.at)
      .slice(0, NEWEST),
  )
  return logs
    .map(({ agent, entries }) => ({ agent, entries: entries.filter(entry => newest.has(entry)) }))
    .filter(({ entries }) => entries.length > 0)
    .map(({ agent, entries }) => {
      const told = entries.map(({ text }) => clip(text, MAX_LENGTH)).join('\n---\n')
      return { agent, text: `## ${agent.name} (${agent.id})\n${told}` }
    })
}

const synthesisPrompt = (material: string) =>
  [
    'You are synthesizing a global memory summary across multiple AI agents.',
    'Write a concise synthesis of what happened recently across all agents (key tasks completed, patterns, notable outcomes), as bullet points grouped by agent.',
    '',
    asOutsideText(material),
  ].join('\n')
