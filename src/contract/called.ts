import { fold, isWithoutBlanks, placeOf } from './words.ts'

/** Words that say nothing of whom or what a request is about. */
export const SMALL_WORDS = [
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

/**
 * The parts of a name by which an agent can be called. Single letters are left out, but single Chinese signs can be
 * names. So are words such as "the" and "of", and small words inside a name, as in "Maria de la Cruz".
 */
export function partsOf(name: string): string[] {
  const parts = name.normalize('NFC').match(/[\p{L}\p{M}\p{N}]+/gu) ?? []
  const own = parts.filter(part => !/^\p{Ll}/u.test(part) && !SMALL_WORDS.includes(fold(part)))
  return (own.length > 0 ? own : parts).filter(part => part.length > 1 || isWithoutBlanks(part))
}

/** The one whom a request speaks to by name: the first that it names. */
export function calledIn<A extends { readonly name: string }>(
  request: string,
  agents: readonly A[],
): A | undefined {
  return agents
    .map(agent => ({ agent, at: calledAt(agent.name, request) }))
    .filter(({ at }) => at >= 0)
    .toSorted((one, other) => one.at - other.at || other.agent.name.length - one.agent.name.length)[0]?.agent
}

/**
 * Where a request speaks of somebody of this name; -1 if it doesn't. Names such as “Research Lead” and “Will” are ordinary
 * words, too: they count if they are written as names, or stand where the request says to whom it speaks.
 */
function calledAt(name: string, request: string): number {
  const text = fold(request)
  for (const part of [name, ...partsOf(name)]) {
    const at = placeOf(fold(part), text)
    const after = text.slice(at + fold(part).length)
    // “Mira's diary” can be anybody's work.
    if (at < 0 || after.startsWith("'s")) continue
    const isWhole = part === name
    const isSpokenTo = /^[,:،、]/.test(after)
    if (at === 0 ? isWhole || isSpokenTo : isWhole && isSpokenTo) return at
    if (at > 0 && placeOf(part, request.normalize('NFC')) >= 0) return at
  }
  return -1
}
