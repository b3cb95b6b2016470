import type {
  ChiefActionRecord,
  ChiefAnswer,
  ChiefEvent,
  ChiefMessage,
  CuMode,
  CuTaskProposal,
  MeetingDone,
  ToldProposal,
} from '../../../contract/index.ts'
import { markOf } from '../../../contract/naming.ts'
import type { WorkState } from '../icons.tsx'

/** One thing in a conversation, in the order in which they happened. */
export type Entry = Said | Event

interface Common {
  readonly id: string
  readonly at: string
}

export interface Said extends Common {
  readonly by: 'user' | 'chief'
  readonly text: string
  readonly actions?: readonly Pick<
    ChiefActionRecord,
    'id' | 'title' | 'status' | 'message' | 'ending' | 'deed' | 'whole' | 'reason' | 'sought'
  >[]
  /** Stands beside a reply that has changed nothing. */
  readonly mark?: ReturnType<typeof markOf>
  /** Says that nothing was done, where the reply says otherwise. */
  readonly undone?: string
  readonly proposal?: Proposal
  /** What kept the chief from answering, as a sentence. */
  readonly failure?: string
  /** Set if the reply ends in the middle. */
  readonly cutOff?: { readonly why: string; readonly canGoOn: boolean }
  /** The id of the skills of which the reply speaks, and which wait in the approvals. */
  readonly acquisition?: string
  readonly task?: ProposedTask
  readonly meeting?: MeetingEnding
  /** What the day's calendar holds: others have written it, so it is shown as it stands. */
  readonly brief?: string
  /** The whole answer, for the cards. Only what was said since the conversation was opened still has it. */
  readonly answer?: ChiefAnswer
  readonly isLive?: boolean
}

/** A meeting that has ended, of which something can still become work. */
export interface MeetingEnding {
  readonly end: MeetingDone
  readonly isSettled: boolean
}

/** What became of something that the user decided. */
export interface Event extends Common {
  readonly by: null
  readonly state: WorkState
  /** The action's title. */
  readonly action?: string
  readonly text: string
  readonly detail?: string
  /** The chief has got a result, and hasn't said anything about it yet. The user can have it go on. */
  readonly canGoOn?: boolean
}

export interface Proposal extends ToldProposal {
  readonly isUnderWay?: boolean
}

/** A task on the screen of another application. */
export interface ProposedTask {
  readonly proposal: CuTaskProposal
  /** Set once the task has been started. */
  readonly taskId?: string
  /** What the user has chosen. */
  readonly mode?: CuMode
  readonly isStarting?: boolean
  /** Why it couldn't be started or stopped. */
  readonly error?: string | null
}

/**
 * Whether the card has a button that starts the task. If the task should have started by itself, it has one only as
 * long as that wasn't tried, since no page was open.
 */
export const isOfferedToUser = ({ proposal, error }: ProposedTask): boolean =>
  proposal.computedGateDecision !== 'would-start-ungated' || !error

export const isWaiting = (entry: Entry): boolean =>
  entry.by === 'chief' &&
  ((entry.proposal?.token !== undefined && !entry.proposal.isUnderWay) ||
    (entry.task !== undefined &&
      !entry.task.taskId &&
      !entry.task.isStarting &&
      isOfferedToUser(entry.task)) ||
    entry.meeting?.isSettled === false)

/** Whether an action has ended at a control that only the user may press. */
export const isLeftToUser = (entry: Entry): boolean =>
  entry.by === 'chief' && Boolean(entry.actions?.some(({ ending }) => ending === 'handoff'))

/** A stored message as it is shown. */
export function entryOf({ id, createdAt: at, role, content, actions, event, undone }: ChiefMessage): Entry {
  if (role === 'user') return { id, at, by: 'user', text: content }
  const outcome = event && outcomeOf(event)
  if (outcome) return { id, at, by: null, ...outcome }
  return { id, at, by: 'chief', actions, mark: markOf(actions, event), undone, ...partsOf(content, event) }
}

/** The answer of a turn as it is shown. */
export function saidIn(answer: Exclude<ChiefAnswer, { error: string }>): Omit<Said, keyof Common | 'by'> {
  const { actions } = answer
  if ('cuTask' in answer) {
    return { actions, text: answer.response ?? '', task: { proposal: answer.cuTask } }
  }
  const text = 'announcement' in answer ? answer.announcement : answer.response
  const undone = 'undone' in answer ? answer.undone : undefined
  return { answer, actions, mark: markOf(actions, answer.event), undone, ...partsOf(text, answer.event) }
}

/** Said later, when there is no marked button to press any more. */
export const WAS_LEFT = 'You approved. The last step was left to you.'

type Outcome = Pick<Event, 'state' | 'action' | 'text' | 'detail' | 'canGoOn'>

function outcomeOf(event: ChiefEvent): Outcome | null {
  if (event.type === 'declined') return outcomeOfDeclined
  if (event.type === 'unbegun') {
    return { state: 'failed', text: `“${event.what}” couldn’t begin. ${event.reason}` }
  }
  if (event.type === 'approved') {
    const outcome = outcomeOfApproved({ id: event.id, title: event.title ?? event.id }, event)
    return event.ending === 'handoff' ? { ...outcome, text: WAS_LEFT } : outcome
  }
  if (event.type === 'taskEnded') return endOfTask(event)
  if (event.type === 'calledOff') return { state: 'cancelled', text: `Stopped: ${event.what.join(', ')}.` }
  return event.type === 'task' && !event.proposal
    ? { state: 'queued', text: `Computer-use task: ${event.goal}` }
    : null
}

/**
 * Only a word, since the task's card tells the rest. If the task couldn't begin, the card is empty and the reason is
 * told here.
 */
function endOfTask({ end }: Extract<ChiefEvent, { type: 'taskEnded' }>): Outcome {
  const { state, detail, taskId, cost } = end
  const isDone = state === 'DONE'
  const word = isDone ? 'Done. Kaelo has the report.' : state === 'STOPPED' ? 'Stopped.' : 'Not done.'
  return {
    state: isDone ? 'done' : state === 'STOPPED' ? 'cancelled' : 'failed',
    action: 'Computer-use task',
    text: taskId && cost ? word : `${word} ${detail}`,
    detail,
    ...(isDone && { canGoOn: true }),
  }
}

export const outcomeOfDeclined: Outcome = { state: 'cancelled', text: 'You declined. Nothing was done.' }

type End = Pick<Extract<ChiefEvent, { type: 'approved' }>, 'ending' | 'detail' | 'reason'>

/** What came of an approved action. */
export const outcomeOfApproved = (
  { id, title, isDoubtful }: Pick<Proposal, 'id' | 'title' | 'isDoubtful'>,
  end: End,
): Outcome => ({
  ...endingInWords(title, end),
  ...((isDoubtful || /^(?:browser\.|native\.|web\.read$)/.test(id)) &&
    end.ending !== 'stopped' &&
    end.ending !== 'interrupted' && { canGoOn: true }),
})

/** Says in plain words how an action has ended. The technical report goes along as `detail`. */
function endingInWords(action: string, { ending, detail, reason }: End): Outcome {
  switch (ending) {
    case 'error':
      return { state: 'failed', text: `Not done. ${detail.charAt(0).toUpperCase()}${detail.slice(1)}`.trim() }
    case 'failed':
      return {
        state: 'failed',
        action,
        text: [
          'You approved, but it stopped half-way.',
          reason,
          'Look at what is there before you ask again.',
        ]
          .filter(Boolean)
          .join(' '),
        detail,
      }
    case 'stopped':
      return {
        state: 'cancelled',
        action,
        text: 'You approved, and then stopped it half-way. Look at what is there before you ask again.',
        detail,
      }
    case 'interrupted':
      return {
        state: 'failed',
        action,
        text: 'You approved, but DuvevOV was closed in the middle of it. It may have been done: look before you ask again.',
      }
    case 'handoff':
      return {
        state: 'waiting',
        action,
        text: 'You approved. The last step is yours: press the marked button.',
        detail,
      }
    case 'started':
      return { state: 'done', action, text: 'You approved, and it has started.', detail }
    case 'opened':
      return { state: 'done', action, text: 'You approved, and it is open.', detail }
    case 'done':
      return { state: 'done', action, text: 'You approved, and it is done.', detail }
  }
}

/** The words of a reply, and what is shown in another way. */
function partsOf(
  content: string,
  event?: ChiefEvent,
): Pick<Said, 'text' | 'failure' | 'proposal' | 'acquisition' | 'cutOff' | 'task' | 'meeting'> {
  const text = content.slice(0, event?.textEnd)
  const rest = content.slice(text.length).trim()
  switch (event?.type) {
    case 'cutOff':
      return { text, cutOff: { why: rest, canGoOn: !event.isDeclined } }
    case 'acquisition':
      return { text, acquisition: event.id }
    case 'failure':
      return { text, failure: rest }
    case 'proposal':
      return { text, proposal: event.proposal }
    case 'meeting': {
      const { end, isSettled } = event
      const told = end.status === 'done' ? end.summaryLine : `Meeting "${end.title}" has no minutes.`
      return { text: told, meeting: { end, isSettled } }
    }
    case 'task':
      return { text, ...(event.proposal && { task: { proposal: event.proposal, taskId: event.taskId } }) }
    default:
      return { text }
  }
}
