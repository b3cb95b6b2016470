import { partsOfName, SMALL_WORDS } from '../../../../../../contract/called.ts'
import type { Agent } from '../../../../../../contract/index.ts'
import { fold, isMentioned, wordsOf } from '../../../../../../contract/words.ts'

/**
 * The agent whose name and role fit a request best. If several do, one who works on its project, and of those one that is
 * free.
 */
export function matchAgent(
  request: string,
  agents: readonly Agent[],
  ofProject: readonly string[] = [],
): Agent | undefined {
  const text = fold(request)
  const words = [...new Set(wordsOf(text))]
  const scored = agents.map(agent => ({ agent, score: score(text, words, agent) }))
  const isOther = ({ id }: Agent) => Number(!ofProject.includes(id))
  scored.sort(
    (a, b) => b.score - a.score || isOther(a.agent) - isOther(b.agent) || isBusy(a.agent) - isBusy(b.agent),
  )
  return scored[0]?.agent
}

/**
 * How well an agent fits a request. Its name counts most, and its fields of expertise count more than the description
 * of its work.
 */
function score(request: string, words: readonly string[], { name, role }: Agent): number {
  const { expertiseTags, jobTitle, department, primaryResponsibility } = role
  const called = partsOfName(name)
    .map(fold)
    .filter(part => isMentioned(part, request))
  const hits = (text: string) =>
    [...new Set(wordsOf(fold(text)))].filter(word => words.some(other => isAkin(word, other))).length
  return (
    // If two agents are called so, the longer match counts more: 田中太郎 comes before 田中.
    (called.length > 0 ? 20 + called.join('').length / 100 : 0) +
    3 * hits(expertiseTags.join(' ')) +
    2 * hits(`${jobTitle} ${department}`) +
    hits(primaryResponsibility)
  )
}

const isBusy = ({ status }: Agent) => Number(status === 'running')

/**
 * Whether two words are related, as "invoice" and "invoices" or "bookkeeping" and "bookkeeper" are. Short words have to
 * be the same.
 */
function isAkin(a: string, b: string): boolean {
  const shorter = Math.min(a.length, b.length)
  if (shorter < 4) return a === b && !SMALL_WORDS.includes(a)
  const stem = Math.max(4, Math.ceil(shorter * 0.75))
  return a.slice(0, stem) === b.slice(0, stem)
}
