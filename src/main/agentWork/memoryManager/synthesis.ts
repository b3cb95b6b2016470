import { createHash } from 'node:crypto'
import type { Agent } from '../../../contract/index.ts'
import {
  ANYBODY,
  KEPT_FROM_MODEL,
  markedAsWorkOf,
  readIn,
  STRANGERS,
  withoutMarks,
} from '../../../contract/workOf.ts'
import { getAppPref, normalizeLineEndings, setAppPref } from '../../frame/storage/index.ts'
import { asOutsideText, clip } from '../../frame/text/index.ts'
import { isUnanswered, keptFromSome, shownTogether } from '../../models/asking/index.ts'
import {
  GLOBAL_MEMORY_TEMPLATE,
  readGlobalMemory,
  withOwnTime,
  writeGlobalMemory,
} from '../../records/agents/index.ts'
import { listAnomalyFlags } from '../../records/trust/index.ts'
import { askModel, CALLER } from './ask.ts'
import { type Entry, entriesOf, isFlagged } from './entries.ts'

/**
 * How many entries are summed up, and how long they may be, so that a model on the user's computer can still read them
 * at once.
 */
const NEWEST = 60
const MAX_LENGTH = 300

/** Preference with the parts of the current summary. Each is stored under the text that it was made of. */
const PARTS = 'memory_synthesised'
/** Preference with the texts for which a model had no answer, each as often as that was so. */
const UNANSWERED = 'memory_not_synthesised'
/** A model that declines, or thinks too long, would do so each hour anew. */
const MOST_TRIES = 2

interface Part {
  readonly text: string
  /** The agents in this part. Earlier versions haven't stored them. */
  readonly workOf?: string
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
  const unanswered = getAppPref(UNANSWERED)?.split(' ') ?? []
  const stillUnanswered: string[] = []
  for (const shows of groupsOf(logs.map(({ agent }) => agent))) {
    const told = logs.filter(({ agent }) => shows.includes(agent)).map(({ text }) => text)
    // What the chief has noted can quote strangers, and agents who have a part of their own.
    const others = [...keptFromSome().filter(id => !shows.some(agent => agent.id === id)), STRANGERS]
    const material = withoutMarks(told.join('\n\n'), others, KEPT_FROM_MODEL)
    const source = createHash('sha256').update(material).digest('hex')
    const workOf = shows.map(({ id }) => id).join(' ')
    const tries = unanswered.filter(each => each === source)
    const ask = () =>
      askModel(synthesisPrompt(material), 2000, { agent: null, shows }).catch(error => {
        if (isUnanswered(error)) tries.push(source)
        if (tries.length < MOST_TRIES) failures.push(error)
        else console.warn('[AgentMemoryManager] The latest entries are not summed up:', error)
        return undefined
      })
    const text = known[source]?.text ?? (tries.length < MOST_TRIES ? await ask() : undefined)
    stillUnanswered.push(...tries)
    // If no model answers, the earlier summary of these agents stays.
    const former = Object.entries(known).find(([, part]) => part.workOf === workOf)
    if (text !== undefined) parts[source] = { text, workOf }
    else if (former) parts[former[0]] = former[1]
  }
  setAppPref(UNANSWERED, stillUnanswered.join(' '))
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
 * Puts agents into groups that are summed up together. Those whose work some provider may not read are kept apart, so
 * that the chief can still read about the others.
 */
function groupsOf(agents: readonly Agent[]): (readonly Agent[])[] {
  const hidden = keptFromSome()
  const { told = [], kept = [] } = Object.groupBy(agents, ({ id }) => (hidden.includes(id) ? 'kept' : 'told'))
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

/**
 * The summary, in which each part is marked as the work of its agents. One that the user has changed can be any line that
 * belongs to no other part.
 */
export function globalMemory(): string {
  const memory = normalizeLineEndings(readGlobalMemory())
  // Until there is a summary, the file only says what it is for.
  if (memory === GLOBAL_MEMORY_TEMPLATE) return ''
  const parts = Object.values(knownParts())
  const isThere = ({ text }: Part) => memory.includes(text)
  const told = parts
    .filter(isThere)
    .reduce(
      (all, { text, workOf = ANYBODY }) => all.replace(text, () => markedAsWorkOf(workOf, text)),
      memory,
    )
  const changed = parts.filter(part => !isThere(part)).map(({ workOf = ANYBODY }) => workOf)
  if (changed.length === 0) return told
  const isMarked = (line: string) => readIn(line, []).length > 0
  return told.replace(/.+/g, line => (isMarked(line) ? line : markedAsWorkOf(changed.join(' '), line)))
}

/** The newest entries of all agents together, in blocks by agent. */
function newestEntries(agents: readonly Agent[]): Log[] {
  const flags = listAnomalyFlags('open')
  const logs = agents.map(agent => ({ agent, entries: entriesOf(agent) }))
  const newest = new Set<Entry>()
  const all = logs.flatMap(({ agent, entries }) => entries.map(entry => ({ agent, entry })))
  // Comparing takes long, so only those that may be told are held against the flags.
  for (const { agent, entry } of all.toSorted((a, b) => b.entry.at - a.entry.at)) {
    if (newest.size === NEWEST) break
    if (!isFlagged(entry, agent, flags)) newest.add(entry)
  }
  return logs
    .map(({ agent, entries }) => ({ agent, entries: entries.filter(entry => newest.has(entry)) }))
    .filter(({ entries }) => entries.length > 0)
    .map(({ agent, entries }) => {
      const told = entries.map(({ text }) => clip(withOwnTime(text), MAX_LENGTH)).join('\n---\n')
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
