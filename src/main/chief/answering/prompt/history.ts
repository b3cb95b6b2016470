import type { ChiefEvent, ChiefMessage } from '../../../../contract/index.ts'
import { markOf } from '../../../../contract/naming.ts'
import { markedAsWorkOf as withOwner } from '../../../../contract/workOf.ts'
import { asOutsideText, localMinute, withEndMarker } from '../../../frame/text/index.ts'
import type { ChatMessage } from '../../../models/asking/index.ts'
import { failsInOthersWords, isProposalOpen, quotesOthers } from '../../capabilities/index.ts'
import { endingInCapitals } from '../endings.ts'
import { disarmCalls } from '../screening/index.ts'

const dayOf = (time: Date): string =>
  time.toLocaleDateString('en', { calendar: 'gregory', numberingSystem: 'latn', dateStyle: 'full' })

/**
 * Stored messages as the model reads them: what an action returned stands before the reply that was written from it. What is
 * known only later stands after it, since a server on this computer reads anew whatever follows the first difference.
 * Above each of the user's messages stands its time. Where the day changes, it is told, or “tomorrow” would mean another day
 * later.
 */
export function historyForModel(stored: readonly ChiefMessage[]): ChatMessage[] {
  const messages: ChatMessage[] = []
  let day = dayOf(new Date())
  /** What the user has read beside the last reply. */
  let beside: string | undefined
  for (const message of stored) {
    const at = message.createdAt && new Date(message.createdAt)
    const said = at && dayOf(at)
    const change = said && said !== day ? `[${said}]` : ''
    if (change) day = said
    const isReport = message.event?.type === 'taskEnded'
    const quoted = quotedIn(message.event)
    const workOf = workOfEvent(message)
    const results = isReport
      ? taskReport(owned(disarmCalls(message.content), workOf))
      : [...resultLines(message), ...(quoted ? [marked(owned(quoted, workOf))] : [])].join('\n')
    const isReply = message.role === 'assistant'
    const replay = isReply ? [beside, change, results].filter(Boolean).join('\n') : ''
    const above = isReply ? [] : [beside, change, at && `[${localMinute(at).slice(-5)}]`]
    beside = readBeside(message)
    const last = messages.at(-1)
    if (replay && last?.role === 'user') {
      messages[messages.length - 1] = { role: 'user', content: `${last.content}\n\n${replay}` }
    } else if (replay) {
      messages.push({ role: 'user', content: replay })
    }
    if (isReport) continue
    const [own, event] = ownWords(message, quoted).map(disarmCalls)
    const words = owned(own, message.workOf) + owned(event, workOf)
    messages.push({ role: message.role, content: [...above, words].filter(Boolean).join('\n') })
  }
  return messages
}

const owned = (text = '', workOf = '') => (workOf ? withOwner(workOf, text) : text)

/** The agents whose work a message's event may quote. A question can name records that its model couldn't read. */
const workOfEvent = ({ workOf, event }: ChiefMessage): string =>
  [workOf, event?.type === 'proposal' && event.proposal.workOf].filter(Boolean).join(' ')

/** The parts of a message that quote a page or another application. */
function quotedIn(event: ChiefEvent | undefined): string | undefined {
  if (event?.type === 'approved') {
    return event.ending !== 'done' && failsInOthersWords(event.id) ? event.detail : undefined
  }
  if (event?.type !== 'proposal') return undefined
  return quotesOthers(event.proposal.id) ? event.proposal.paramsSummary : undefined
}

/** What the chief has said, and the sentence that stands for the event after it. */
function ownWords({ content, event }: ChiefMessage, quoted: string | undefined): readonly string[] {
  const end = event?.textEnd ?? content.length
  const told = content.slice(end)
  return [content.slice(0, end), quoted ? told.replace(quoted, '…') : told]
}

const marked = (quoted: string) =>
  `In the reply after it, “…” stands for this:\n${asOutsideText(disarmCalls(quoted))}`

/**
 * The report of a task on the screen, marked as text from outside. It can repeat what anybody has written in another
 * application.
 */
const taskReport = (content: string): string =>
  `[capability_result] computer_use_task ENDED — the task has reported:\n${asOutsideText(content)}`

function readBeside({ role, actions, event, undone }: ChiefMessage): string | undefined {
  const mark = role === 'assistant' && markOf(actions, event)
  return mark
    ? `[capability_result] beside the reply before this, the user read “${undone ?? mark}”.`
    : undefined
}

function resultLines({ role, actions = [], event }: ChiefMessage): string[] {
  if (role !== 'assistant') return []
  const lines = actions.map(({ readExcerpt, ...action }) => {
    const { deed = '', workOf } = action
    const done = workOf ? withOwner(workOf, deed) : deed
    const what = `${action.id} ${endingInCapitals(action)}${done && ` (${done})`}`
    const head = `[capability_result] ${disarmCalls(what)} — replayed from history: this ran in that turn`
    return readExcerpt
      ? `${head} and returned the following, which the reply after it was written from:\n${disarmCalls(withEndMarker(readExcerpt))}`
      : `${head}, and the reply that follows was written from its outcome.`
  })
  return [...lines, ...(hasExpired(event) ? [EXPIRED] : [])]
}

const EXPIRED =
  '[capability_result] The user never answered the question in the reply that follows. It has expired: nothing was done, and it no longer waits for them.'

/** Whether a question can’t be answered any more, and wasn’t. It would read as if it still waited. */
const hasExpired = (event: ChiefEvent | undefined): boolean =>
  event?.type === 'proposal' &&
  event.proposal.token !== undefined &&
  !event.proposal.isDecided &&
  !isProposalOpen(event.proposal.token)
