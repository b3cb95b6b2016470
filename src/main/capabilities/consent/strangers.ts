import { db } from '../../storage/index.ts'
import { getDescriptor } from '../catalogue/index.ts'
import { quotesOthers } from '../envelope.ts'
import { isFromStrangers } from './risks.ts'

/** Whether strangers wrote some of what an action brought back, which the model reads as this text. */
export function isByStrangers(
  { id, status }: { readonly id: string; readonly status: string },
  text: string,
): boolean {
  if (isFromStrangers(id)) return status === 'done' || quotesOthers(id)
  return status === 'done' && !getDescriptor(id)?.emit && showsTheirWork(text)
}

/** Hardly anything older is looked at with the chief. */
const TASKS = 500
/** As many letters in a row are no accident. */
const PIECE = 30
const LONGEST = 2000

/** Whether a screen of ours shows what services have answered to tasks, or what was handed on from there. */
function showsTheirWork(screen: string): boolean {
  const shown = lettersOf(screen)
  return db
    .all<{ result: string; input: string }>(
      `SELECT substr(result, 1, ${LONGEST}) AS result,
         substr(text, 1, min(${LONGEST}, length(text) - length(coalesce(meta ->> '$.step.request', text)))) AS input
       FROM (SELECT * FROM tasks ORDER BY rowid DESC LIMIT ${TASKS})
       WHERE meta ->> '$.providerUsed' GLOB 'platform:*' OR meta ->> '$.providerUsed' GLOB 'mcp:*'
         OR meta ->> '$.step.isFromOutside'`,
    )
    .some(({ result, input }) => [result, input].flatMap(piecesOf).some(piece => shown.includes(piece)))
}

/** What is left of a text however it is laid out. */
const lettersOf = (text: string) => text.toLowerCase().replace(/[^\p{L}\p{N}]+/gu, '')

const piecesOf = (text: string): readonly string[] =>
  lettersOf(text).match(new RegExp(`[^]{${PIECE}}`, 'g')) ?? []
