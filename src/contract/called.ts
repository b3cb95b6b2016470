import { fold, isWithoutBlanks, placeOfWords, withoutBeside } from './words.ts'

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
export function partsOfName(name: string): string[] {
  const parts = name.normalize('NFC').match(/[\p{L}\p{M}\p{N}]+/gu) ?? []
  const own = parts.filter(part => !/^\p{Ll}/u.test(part) && !SMALL_WORDS.includes(fold(part)))
  return (own.length > 0 ? own : parts).filter(part => part.length > 1 || isWithoutBlanks(part))
}

/**
 * The one whom a request speaks to by name: the first that it names. Of several who are called so, it is the one with more
 * of their name, and then the first of the list.
 */
export function calledIn<A extends { readonly name: string }>(
  request: string,
  agents: readonly A[],
): A | undefined {
  return agents
    .flatMap(agent => {
      const called = calledAt(agent.name, request)
      return called ? { agent, ...called } : []
    })
    .toSorted((one, other) => one.at - other.at || other.part.length - one.part.length)[0]?.agent
}

/** As `calledIn`, if the request names nobody else. */
export function onlyCalledIn<A extends { readonly name: string }>(
  request: string,
  agents: readonly A[],
): A | undefined {
  // “Otto” is the one who is called so, and not Otto Müller.
  const called = calledIn(
    request,
    agents.toSorted((one, other) => one.name.length - other.name.length),
  )
  const { at = 0, part = '' } = (called && calledAt(called.name, request)) ?? {}
  const isOther = ({ name }: A) => (calledAt(name, request)?.at ?? -1) >= at + part.length
  return agents.some(isOther) ? undefined : called
}

/**
 * Where a request speaks of somebody of this name, and by which part of it. Names such as “Research Lead” and “Will” are
 * ordinary words, too: they count if they are written as names, or stand where the request says to whom it speaks.
 */
function calledAt(name: string, request: string): { readonly at: number; readonly part: string } | undefined {
  const text = fold(request)
  for (const part of [name, ...partsOfName(name)]) {
    const at = placeOfWords(fold(part), text)
    const after = text.slice(at + fold(part).length)
    // “Mira's diary” can be anybody's work.
    if (at < 0 || after.startsWith("'s")) continue
    const isWhole = part === name
    const isSpokenTo = /^[,:،、]/.test(after)
    if (at === 0 ? isWhole || isSpokenTo : isWhole && isSpokenTo) return { at, part }
    if (at > 0 && placeOfWords(part, request.normalize('NFC')) >= 0) return { at, part }
  }
  return undefined
}

/** What stands between a name and the request after it. Some languages add to a name, as in 田中さん、 */
const PAUSE = /^\p{L}{0,3}[,:،、]/u

/**
 * Whether a request begins by speaking to somebody of this name: “Mira, …”, “Hey Mira, …”, “Ask Mira to …”. What only speaks
 * of them doesn't, as “Anna is coming”, “Write Anna a letter” or “a table for Anna and me”.
 */
export function beginsWithCall(name: string, request: string): boolean {
  const text = fold(request)
  return [name, ...partsOfName(name)].some(part => {
    const at = placeOfWords(fold(part), text)
    if (at < 0) return false
    const before = withoutBeside(text.slice(0, at)).trim()
    const after = text.slice(at + fold(part).length)
    return before === '' ? PAUSE.test(after) : part === name && before === 'ask' && after.startsWith(' to ')
  })
}
