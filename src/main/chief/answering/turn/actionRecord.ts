import type { ChiefActionRecord } from '../../../../contract/index.ts'
import { withoutMarks } from '../../../../contract/workOf.ts'
import { asOutsideText, firstPart, hasOutsideText, withEndMarker } from '../../../frame/text/index.ts'
import { addressesByStrangers } from '../../../services/links/index.ts'
import { failsInOthersWords, getDescriptor, type SettledOutcome } from '../../capabilities/index.ts'
import { endingInCapitals, meaningOf } from '../endings.ts'
import { disarmCalls } from '../screening/index.ts'
import { titleOfAction } from '../titles.ts'

/** How much of a result the model gets at once. */
const RESULT_CHARS = 24_000
/** How much of a text is given to later turns. The model of this turn has read all of it. */
const READ_EXCERPT_CHARS = 2000

/** What a turn keeps of an action. */
export function recordOf(outcome: SettledOutcome): ChiefActionRecord {
  const content = getDescriptor(outcome.id)?.read ? contentOf(outcome) : undefined
  return withExcerpt(outcome, content, READ_EXCERPT_CHARS)
}

/** What a vendor has searched for by itself, as if the chief had done it. */
export const recordOfSearch = (found: readonly string[]): ChiefActionRecord =>
  recordOf({
    status: 'done',
    ending: 'done',
    id: 'web.search',
    result: { content: asOutsideText(found.join('\n')) },
    evidence: '',
    message: '',
  })

/** An approved action runs outside of any turn: no model has had its text yet, and the next one needs all of it. */
export const recordOfApproved = (outcome: SettledOutcome): ChiefActionRecord =>
  withExcerpt(outcome, contentOf(outcome), RESULT_CHARS)

const withExcerpt = (
  outcome: SettledOutcome,
  content: string | undefined,
  length: number,
): ChiefActionRecord => ({
  id: outcome.id,
  title: titleOfAction(outcome.id),
  status: outcome.status,
  ending: outcome.ending,
  ...('deed' in outcome && {
    deed: outcome.deed,
    workOf: outcome.workOf,
    whole: outcome.whole,
    sameAs: outcome.sameAs,
  }),
  ...('sought' in outcome && { sought: outcome.sought }),
  ...('progress' in outcome && { progress: outcome.progress }),
  ...('reason' in outcome && { reason: outcome.reason }),
  message: withoutMarks(outcome.message),
  ...('evidence' in outcome && { evidence: withoutMarks(outcome.evidence) }),
  ...(content && { readExcerpt: excerpt(content, length) }),
  ...strangersIn(outcome),
})

const MOST_ADDRESSES = 300

function strangersIn(outcome: SettledOutcome): Pick<ChiefActionRecord, 'strangers'> {
  const text = resultOf(outcome)
  return hasOutsideText(text)
    ? { strangers: addressesByStrangers(withoutMarks(text)).slice(0, MOST_ADDRESSES) }
    : {}
}

/** The record as it is stored, without what the reply says or the id tells. */
export const recordToStore = ({
  id,
  status,
  ending,
  deed,
  workOf,
  whole,
  sameAs,
  reason,
  sought,
  readExcerpt,
  strangers,
}: ChiefActionRecord): ChiefActionRecord => ({
  id,
  status,
  ending,
  ...(deed !== undefined && { deed, workOf, whole, sameAs, reason }),
  ...(sought && { sought }),
  ...(readExcerpt !== undefined && { readExcerpt }),
  ...(strangers && { strangers }),
})

/** What the model is told of an action that it asked for. */
export const resultMessage = (outcome: SettledOutcome): string =>
  `[capability_result] ${disarmCalls(`${outcome.id} ${whyLeftUndone(outcome)?.toUpperCase() ?? endingInCapitals(outcome)} — ${resultOf(outcome)}`)}`

export const whyLeftUndone = (outcome: SettledOutcome): string | undefined =>
  'left' in outcome ? outcome.left : undefined

function resultOf(outcome: SettledOutcome): string {
  if (outcome.status === 'done') {
    const meaning = meaningOf(outcome.ending)
    const told = `${meaning ? `${meaning}. ` : ''}${outcome.evidence}`
    const body =
      contentOf(outcome) ?? (isPlayed(outcome.result) ? '' : JSON.stringify(outcome.result ?? null))
    return body ? `${told}\n${withEndMarker(limited(body))}` : told
  }
  const evidence = 'evidence' in outcome && outcome.evidence ? ` (${outcome.evidence})` : ''
  const report = `${outcome.message}${evidence}`
  if (failsInOthersWords(outcome.id)) return `\n${asOutsideText(report)}`
  return 'quoted' in outcome && outcome.quoted ? `${report}\n${asOutsideText(outcome.quoted)}` : report
}

/**
 * A result, cut to the length that the model gets. The text of our own windows was cut before, and its marks don't
 * count.
 */
const limited = (body: string) =>
  withoutMarks(body).length > RESULT_CHARS ? firstPart(body, RESULT_CHARS) : body

/**
 * Whether a result comes from playing a flow. Its steps are left out, since they would fill half of a small model's
 * memory, and the evidence says the same.
 */
const isPlayed = (result: unknown): boolean =>
  typeof result === 'object' && result !== null && 'flowRun' in result

function contentOf(outcome: SettledOutcome): string | undefined {
  if (outcome.status !== 'done') return undefined
  const { content } = (outcome.result ?? {}) as { content?: unknown }
  return typeof content === 'string' ? content : undefined
}

const excerpt = (text: string, length: number) =>
  text.length > length ? `${firstPart(text, length)}\n…[clipped]` : text
