import { toldOfTasks } from '../../../agentWork/memory/index.ts'
import { db } from '../../../frame/storage/index.ts'
import { fold, hasOutsideText, lettersOf } from '../../../frame/text/index.ts'
import { pendingCount } from '../../../records/approvals/index.ts'
import { addressesIn } from '../../../services/links/index.ts'
import { getDescriptor } from '../catalogue/index.ts'
import { quotesOthers } from '../envelope.ts'

/** Whether strangers wrote some of what an action brought back, which the model reads as this text. */
export function isByStrangers(
  { id, status }: { readonly id: string; readonly status: string },
  text: string,
): boolean {
  if (quotesOthers(id) || hasOutsideText(text)) return true
  if (status !== 'done') return false
  // If nothing waits, nobody has written anything.
  if (id === 'approvals.view') return pendingCount() > 0
  return id === 'skill.read' || (!getDescriptor(id)?.emit && showsTheirWork(text))
}

/** How many tasks are compared. The chief hardly ever looks at older ones. */
const TASKS = 500
/**
 * How many letters in a row have to be the same, so that it can't be an accident. Signs of some languages say more, so
 * fewer are enough.
 */
const PIECE = 30
const PIECE_OF_SIGNS = 12
const SIGNS = /[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}]/u
/** How short a whole text can be and still be recognised. */
const SHORTEST = 12
const LONGEST = 2000

/** Whether a screen of ours shows what services have answered to tasks, or what was handed on or noted from there. */
function showsTheirWork(screen: string): boolean {
  const shown = lettersOf(screen)
  // An error's text is our own, unless a tool's server has written it.
  const tasks = db.all<{ id: string; result: string; error: string; input: string }>(
    `SELECT id, substr(result, 1, ${LONGEST}) AS result,
         iif(meta ->> '$.providerUsed' GLOB 'mcp:*', substr(error, 1, ${LONGEST}), '') AS error,
         substr(text, 1, min(${LONGEST}, length(text) - length(coalesce(meta ->> '$.step.request', text)))) AS input
       FROM (SELECT * FROM tasks ORDER BY rowid DESC LIMIT ${TASKS})
       WHERE meta ->> '$.providerUsed' GLOB 'platform:*' OR meta ->> '$.providerUsed' GLOB 'mcp:*'
         OR meta ->> '$.step.isFromOutside' OR meta ->> '$.webSearchUsed'`,
  )
  const isShown = (text: string | null) => piecesOf(text ?? '').some(piece => shown.includes(piece))
  if (tasks.some(({ result, error, input }) => [result, error, input].some(isShown))) return true
  return toldOfTasks(tasks.map(({ id }) => id)).some(isShown)
}

const pieceLength = (letters: string) => (SIGNS.test(letters) ? PIECE_OF_SIGNS : PIECE)

/**
 * The numbers in a text, without the signs that group their digits. Short ones are left out, since any text has them.
 */
const numbersIn = (text: string): string[] =>
  (text.match(/\p{N}(?:[\s.,/-]?\p{N})+/gu) ?? [])
    .map(number => number.replace(/\P{N}/gu, ''))
    .filter(({ length }) => length > 2)

const sitesAndMailsIn = (text: string): string[] => [
  ...addressesIn(text),
  ...(text.match(/[^\s<>@]+@[^\s<>@]+\p{L}/gu) ?? []).map(fold),
]

/**
 * Whether a text brings something along from strangers that isn't there already: an address, a number, or as many letters
 * in a row as are no accident.
 */
export function isTakenFrom(theirs: readonly string[], text: string, known: readonly string[]): boolean {
  const [own, foreign] = [known.join('\n'), theirs.join('\n')]
  const brings = (find: (text: string) => string[]) => {
    const found = find(text)
    if (found.length === 0) return false
    const [there, from] = [own, foreign].map(each => new Set(find(each)))
    return found.some(each => !there?.has(each) && from?.has(each))
  }
  return brings(numbersIn) || brings(sitesAndMailsIn) || bringsWords(foreign, text, own)
}

function bringsWords(theirs: string, text: string, known: string): boolean {
  const [foreign, letters, own] = [theirs, text, known].map(lettersOf) as [string, string, string]
  const length = pieceLength(letters)
  const pieces = new Set<string>()
  for (let at = 0; at + length <= letters.length; at++) pieces.add(letters.slice(at, at + length))
  for (let at = 0; pieces.size > 0 && at + length <= foreign.length; at++) {
    const piece = foreign.slice(at, at + length)
    if (pieces.has(piece) && !own.includes(piece)) return true
  }
  return false
}

function piecesOf(text: string): readonly string[] {
  const letters = lettersOf(text)
  const length = pieceLength(letters)
  if (letters.length < length) return letters.length < Math.min(SHORTEST, length / 2) ? [] : [letters]
  return letters.match(new RegExp(`[^]{${length}}`, 'g')) ?? []
}
