import type { Agent } from '../../../../../../contract/index.ts'
import { fold, isMentioned, isWithoutBlanks, wordsOf } from '../../../../../../contract/words.ts'

/** The agent whose name and role have most in common with a request; among equals the one that is free. */
export function matchAgent(request: string, agents: readonly Agent[]): Agent | undefined {
  const text = fold(request)
  const words = [...new Set(wordsOf(text))]
  const scored = agents.map(agent => ({ agent, score: score(text, words, agent) }))
  scored.sort((a, b) => b.score - a.score || isBusy(a.agent) - isBusy(b.agent))
  return scored[0]?.agent
}

/** Whoever is called by name is meant; what an agent is expert in says more than the account of its work. */
function score(request: string, words: readonly string[], { name, role }: Agent): number {
  const { expertiseTags, jobTitle, department, primaryResponsibility } = role
  const called = partsOf(name).filter(part => isMentioned(part, request))
  const hits = (text: string) =>
    [...new Set(wordsOf(fold(text)))].filter(word => words.some(other => isAkin(word, other))).length
  return (
    // 田中太郎 is called by more than 田中.
    (called.length > 0 ? 20 + called.join('').length / 100 : 0) +
    3 * hits(expertiseTags.join(' ')) +
    2 * hits(`${jobTitle} ${department}`) +
    hits(primaryResponsibility)
  )
}

const isBusy = ({ status }: Agent) => Number(status === 'running')

/**
 * A single letter is hardly ever a name, but a single sign can be. "The" and "of" call nobody, nor does what a name has in
 * small letters between others: "Maria de la Cruz".
 */
function partsOf(name: string): string[] {
  const parts = name.normalize('NFC').match(/[\p{L}\p{M}\p{N}]+/gu) ?? []
  const own = parts.filter(part => !/^\p{Ll}/u.test(part) && !SMALL_WORDS.includes(fold(part)))
  return (own.length > 0 ? own : parts).map(fold).filter(part => part.length > 1 || isWithoutBlanks(part))
}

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
