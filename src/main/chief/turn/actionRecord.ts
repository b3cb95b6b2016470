import type { ChiefActionRecord } from '../../../contract/index.ts'
import {
  addressesByStrangers,
  type DispatchOutcome,
  getDescriptor,
  isByStrangers,
  quotesOthers,
} from '../../capabilities/index.ts'
import { asOutsideText, ended, firstPart } from '../../text/index.ts'
import { asData } from '../screening/index.ts'
import { titleOf } from '../titles.ts'

export type SettledOutcome = Exclude<DispatchOutcome, { readonly status: 'proposal' }>

/** How much of a result the model gets at once. */
const RESULT_CHARS = 24_000
/** How much of a text that was read comes back in later turns, whose model once had it whole. */
const READ_EXCERPT_CHARS = 2000

/** What a turn keeps of an action. */
export function recordOf(outcome: SettledOutcome): ChiefActionRecord {
  const content = getDescriptor(outcome.id)?.read ? contentOf(outcome) : undefined
  return withExcerpt(outcome, content, READ_EXCERPT_CHARS)
}

/** An approved action runs outside of any turn: no model has had its text yet, and the next one needs all of it. */
export const recordOfApproved = (outcome: SettledOutcome): ChiefActionRecord =>
  withExcerpt(outcome, contentOf(outcome), RESULT_CHARS)

const withExcerpt = (
  outcome: SettledOutcome,
  content: string | undefined,
  length: number,
): ChiefActionRecord => ({
  id: outcome.id,
  title: titleOf(outcome.id),
  status: outcome.status,
  ending: outcome.ending,
  ...('progress' in outcome && { progress: outcome.progress }),
  message: outcome.message,
  ...('evidence' in outcome && { evidence: outcome.evidence }),
  ...(content && { readExcerpt: excerpt(content, length) }),
  ...strangersIn(outcome),
})

const MOST_ADDRESSES = 300

function strangersIn(outcome: SettledOutcome): Pick<ChiefActionRecord, 'strangers'> {
  const text = resultOf(outcome)
  return isByStrangers(outcome, text)
    ? { strangers: addressesByStrangers(text).slice(0, MOST_ADDRESSES) }
    : {}
}

/** The record without what the reply says already, and what follows from its id. */
export const stored = ({
  id,
  status,
  ending,
  readExcerpt,
  strangers,
}: ChiefActionRecord): ChiefActionRecord => ({
  id,
  status,
  ...(ending === 'stopped' && { ending }),
  ...(readExcerpt !== undefined && { readExcerpt }),
  ...(strangers && { strangers }),
})

/** What the model is told of an action that it asked for. */
export const resultMessage = (outcome: SettledOutcome): string =>
  `[capability_result] ${asData(`${outcome.id} ${outcome.status.toUpperCase()} — ${resultOf(outcome)}`)}`

function resultOf(outcome: SettledOutcome): string {
  if (outcome.status === 'done') {
    const body = contentOf(outcome) ?? JSON.stringify(outcome.result ?? null)
    return `${outcome.evidence}\n${ended(firstPart(body, RESULT_CHARS))}`
  }
  const evidence = 'evidence' in outcome && outcome.evidence ? ` (${outcome.evidence})` : ''
  const report = `${outcome.message}${evidence}`
  return quotesOthers(outcome.id) ? `\n${asOutsideText(report)}` : report
}

function contentOf(outcome: SettledOutcome): string | undefined {
  if (outcome.status !== 'done') return undefined
  const { content } = (outcome.result ?? {}) as { content?: unknown }
  return typeof content === 'string' ? content : undefined
}

const excerpt = (text: string, length: number) =>
  text.length > length ? `${firstPart(text, length)}\n…[clipped]` : text
