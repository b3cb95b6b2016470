import type { Agent } from '../../../../../../contract/index.ts'

/** The agent whose name and role have most in common with a request; among equals the one that is free. */
export function matchAgent(request: string, agents: readonly Agent[]): Agent | undefined {
  const words = wordsOf(request)
  const scored = agents.map(agent => ({ agent, score: score(words, agent) }))
  scored.sort((a, b) => b.score - a.score || isBusy(a.agent) - isBusy(b.agent))
  return scored[0]?.agent
}

/** Whoever is called by name is meant; what an agent is expert in says more than the account of its work. */
function score(words: readonly string[], { name, role }: Agent): number {
  const { expertiseTags, jobTitle, department, primaryResponsibility } = role
  const hits = (text: string) => wordsOf(text).filter(word => words.some(other => isAkin(word, other))).length
  return (
    20 * Number(wordsOf(name).some(part => words.includes(part))) +
    3 * hits(expertiseTags.join(' ')) +
    2 * hits(`${jobTitle} ${department}`) +
    hits(primaryResponsibility)
  )
}

const isBusy = ({ status }: Agent) => Number(status === 'running')

const wordsOf = (text: string): string[] => [...new Set(text.toLowerCase().match(/[\p{L}\p{N}]{2,}/gu))]

/** "invoice" and "invoices", "bookkeeping" and "bookkeeper". Short words say something only when they are the same. */
function isAkin(a: string, b: string): boolean {
  const shorter = Math.min(a.length, b.length)
  if (shorter < 4) return a === b && !SMALL_WORDS.includes(a)
  const stem = Math.max(4, Math.ceil(shorter * 0.75))
  return a.slice(0, stem) === b.slice(0, stem)
}

const SMALL_WORDS = [
  'an',
  'and',
  'as',
  'at',
  'by',
  'for',
  'in',
  'is',
  'it',
  'of',
  'on',
  'or',
  'our',
  'the',
  'to',
]
