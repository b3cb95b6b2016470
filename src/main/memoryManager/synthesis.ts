import { createHash } from 'node:crypto'
import type { Agent } from '../../contract/index.ts'
import { writeGlobalMemory } from '../agents/index.ts'
import { getAppPref, setAppPref } from '../storage/index.ts'
import { asOutsideText, clip } from '../text/index.ts'
import { listAnomalyFlags } from '../trust/index.ts'
import { askModel } from './ask.ts'
import { entriesOf, isFlagged } from './entries.ts'

/** What a model on the user's computer can still read at once. */
const NEWEST = 60
const MAX_LENGTH = 300

/** What the current summary was made of. */
const SOURCE = 'memory_synthesised'

/** Sums up for the chief what agents have noted lately, unless nothing has changed since. */
export async function synthesise(agents: readonly Agent[]): Promise<void> {
  const material = newestEntries(agents)
  const source = createHash('sha256').update(material).digest('hex')
  if (!material) {
    console.log('[AgentMemoryManager] No clean memory content after filtering — skipping synthesis')
  } else if (getAppPref(SOURCE) !== source) {
    const summary = await askModel(synthesisPrompt(material), 2000)
    const head = ['# Global Memory', `*Synthesized ${new Date().toISOString()}*`]
    writeGlobalMemory([...head, '', summary].join('\n'))
    setAppPref(SOURCE, source)
    console.log('[AgentMemoryManager] Global memory synthesis written')
  }
}

/** Of all agents together, in blocks by agent. */
function newestEntries(agents: readonly Agent[]): string {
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
    .map(({ agent: { id, name }, entries }) =>
      [`## ${name} (${id})`, entries.map(({ text }) => clip(text, MAX_LENGTH)).join('\n---\n')].join('\n'),
    )
    .join('\n\n')
}

const synthesisPrompt = (material: string) =>
  [
    'You are synthesizing a global memory summary across multiple AI agents.',
    'Write a concise synthesis of what happened recently across all agents (key tasks completed, patterns, notable outcomes), as bullet points grouped by agent.',
    '',
    asOutsideText(material),
  ].join('\n')
