import type { ChiefActionRecord, ChiefMessage } from '../../../../contract/index.ts'
import { isQuestion } from '../../../../contract/words.ts'
import { withoutMarks } from '../../../../contract/workOf.ts'
import {
  type DispatchOutcome,
  declineDescriptorToken,
  type Heard,
  quotesOthers,
} from '../../capabilities/index.ts'
import type { Speech } from './speech.ts'

/** What the chief knows from others, with the texts that are added in this turn. */
export interface Hearing extends Heard {
  readonly now: string[]
  readonly shown: string[]
  isReminded?: true
}

interface Listening {
  readonly heard: Hearing
  readonly speech: Pick<Speech, 'told'>
  readonly actions: readonly ChiefActionRecord[]
}

/**
 * Who wrote what the chief knows at the beginning of a turn. What has come since the user's last message, such as a page
 * that they have approved, no model has read yet.
 */
export function heardBefore(userMessage: string, history: readonly ChiefMessage[]): Hearing {
  const last = history.findLastIndex(({ role }) => role === 'user')
  return {
    fromUser: [...history.flatMap(({ role, content }) => (role === 'user' ? content : [])), userMessage],
    now: history
      .slice(last + 1)
      .filter(isReportOfOutcome)
      .flatMap(strangersTexts),
    before: history
      .filter((message, index) => index <= last || !isReportOfOutcome(message))
      .flatMap(strangersTexts),
    shown: history.flatMap(({ actions = [] }) =>
      actions.flatMap(({ strangers, readExcerpt }) =>
        readExcerpt && !strangers ? withoutMarks(readExcerpt) : [],
      ),
    ),
  }
}

export const isReportOfOutcome = ({ event }: ChiefMessage) =>
  event?.type === 'approved' || event?.type === 'taskEnded'

/**
 * What a message has from strangers. Reports of tasks on the screen count too, since they repeat what was seen in other
 * applications.
 */
export const strangersTexts = ({ actions = [], event, content }: ChiefMessage): string[] => [
  ...actions.flatMap(({ strangers, readExcerpt = '' }) =>
    strangers ? [withoutMarks(readExcerpt), ...strangers].join('\n') : [],
  ),
  ...(event?.type === 'taskEnded' ? [content] : []),
  ...(event?.type === 'proposal' && quotesOthers(event.proposal.id) ? [event.proposal.paramsSummary] : []),
]

/** Notes what was read. */
export function noteRead(
  { now, shown }: Hearing,
  { strangers, readExcerpt }: ChiefActionRecord,
  result: string,
): void {
  if (strangers) now.push(result)
  // Other results name what the model itself has chosen, such as a page that it has opened.
  else if (readExcerpt) shown.push(result)
}

const SAID_NOTHING =
  '[capability_result] NOT YET ASKED — this needs the user’s approval, and the question ends your turn. You have not told the user anything yet. Answer them. If their message asks for this, emit the same block again below your answer, in one reply.'

/** With more actions than this, a question isn't put off, since the turn would end before the model can ask again. */
const MOST_ACTIONS = 2

/** A question that would leave the user's own without an answer is put off, once. An order only waits for its next step. */
export function postponeUntilAnswered(
  { speech, heard, actions }: Listening,
  { isOwnIdea, token }: Extract<DispatchOutcome, { readonly status: 'proposal' }>,
): { readonly result: string } | null {
  const hasFound = heard.now.length > 0 || actions.some(({ readExcerpt }) => readExcerpt)
  const isDueAnAnswer = isOwnIdea || (hasFound && isQuestion(heard.fromUser.at(-1) ?? ''))
  const isSilent = isDueAnAnswer && !speech.told()
  if (!isSilent || heard.isReminded || actions.length > MOST_ACTIONS) return null
  heard.isReminded = true
  declineDescriptorToken(token)
  return { result: SAID_NOTHING }
}
