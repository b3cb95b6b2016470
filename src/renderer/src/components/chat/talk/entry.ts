import { CUT_OFF } from '../../../../../contract/chief.ts'
import type { ChiefActionRecord, ChiefAnswer, ChiefMessage } from '../../../../../contract/index.ts'
import type { WorkState } from '../../../../shared/icons.tsx'

/** One thing in a conversation, in the order in which they happened. */
export type Entry = Said | Event

interface Common {
  readonly id: string
  readonly at: string
}

export interface Said extends Common {
  readonly by: 'user' | 'chief'
  readonly text: string
  readonly actions?: readonly Pick<ChiefActionRecord, 'id' | 'title' | 'status' | 'message' | 'evidence'>[]
  readonly proposal?: Proposal
  /** What kept the chief from answering, as a sentence. */
  readonly failure?: string
  /** It ends in the middle. */
  readonly isCutOff?: boolean
  /** It speaks of skills that wait in the approvals. */
  readonly acquisition?: string
  /** For the cards; only what was said since the conversation was opened still has it. */
  readonly answer?: ChiefAnswer
  readonly isLive?: boolean
}

/** What became of something that the user decided. */
export interface Event extends Common {
  readonly by: null
  readonly state: WorkState
  /** The action's title. */
  readonly action?: string
  readonly text: string
  readonly detail?: string
}

export interface Proposal {
  readonly title: string
  readonly summary: string
  readonly isDestructive: boolean
  /** As long as the user can still decide. */
  readonly token?: string
  readonly isUnderWay?: boolean
}

export const isWaiting = (entry: Entry): boolean =>
  entry.by === 'chief' && entry.proposal?.token !== undefined && !entry.proposal.isUnderWay

/** Whether an action has ended at a control that only the user may press. */
export const isLeftToUser = (entry: Entry): boolean =>
  entry.by === 'chief' && Boolean(entry.actions?.some(({ evidence }) => isHandoff(evidence)))

const isHandoff = (evidence: unknown) => typeof evidence === 'string' && evidence.includes('(handoff)')

/** A stored message as it is shown. */
export function entryOf({ id, createdAt: at, role, content, actions }: ChiefMessage): Entry {
  if (role === 'user') return { id, at, by: 'user', text: content }
  const event = eventIn(content, actions?.[0]?.title)
  if (event) return { id, at, by: null, ...event }
  return { id, at, by: 'chief', actions, ...partsOf(content) }
}

/** The answer of a turn as it is shown. */
export function saidIn(answer: Exclude<ChiefAnswer, { error: string }>): Omit<Said, keyof Common | 'by'> {
  const { actions } = answer
  if ('cuTask' in answer) {
    const goal = `Computer-use task: ${answer.cuTask.goal}`
    return { answer, actions, text: [answer.response, goal].filter(Boolean).join('\n\n') }
  }
  if ('skillAcquisition' in answer) {
    const { acquisitionSetId } = answer.skillAcquisition
    return { answer, actions, acquisition: acquisitionSetId ?? undefined, ...partsOf(answer.announcement) }
  }
  const { response, capabilityProposal } = answer
  const parts = partsOf(response)
  if (!capabilityProposal) return { answer, actions, ...parts }
  const { token, title, paramsSummary: summary, gate } = capabilityProposal
  return {
    answer,
    actions,
    ...parts,
    proposal: { token, title, summary, isDestructive: gate === 'destructive' },
  }
}

type Decision = Pick<Event, 'state' | 'action' | 'text' | 'detail'>

const DONE = /^\[Approved & executed: (\S+) — ([\s\S]*)\]$/
const NOT_DONE = /^\[Approved but (\w+): (\S+) — ([\s\S]*)\]$/
const TASK = /^\[(Computer-use task: [\s\S]*)\]$/

function eventIn(content: string, title?: string): Decision | null {
  if (content === '[Proposal declined — nothing was executed.]') return declined
  const [, done, evidence = ''] = DONE.exec(content) ?? []
  if (done) return decided(title ?? done, { status: 'done', evidence })
  const [, status, id, message] = NOT_DONE.exec(content) ?? []
  if (id) return decided(title ?? id, { status: status === 'FAILED' ? 'failed' : 'error', message })
  const [, task] = TASK.exec(content) ?? []
  return task ? { state: 'queued', text: task } : null
}

export const declined: Decision = { state: 'cancelled', text: 'You declined. Nothing was done.' }

/** What came of an approved action, in the user's words; what the log says of it stays at hand. */
export function decided(
  action: string,
  { status, evidence, message }: Pick<ChiefActionRecord, 'status' | 'evidence' | 'message'>,
): Decision {
  if (status === 'error') return { state: 'failed', text: `Not done. ${message ?? ''}`.trim() }
  if (status === 'failed') {
    return {
      state: 'failed',
      action,
      text: 'You approved, but it stopped half-way. Look at what is there before you ask again.',
      detail: message,
    }
  }
  const detail = typeof evidence === 'string' ? evidence : undefined
  return isHandoff(evidence)
    ? {
        state: 'waiting',
        action,
        text: 'You approved. The last step is yours: press the marked button.',
        detail,
      }
    : { state: 'done', action, text: 'You approved, and it is done.', detail }
}

const ACQUISITION = /(?<!\s)\s*\[\[approval:([^\][]+)\]\]\s*$/
const FAILURE = /(?:^|\n\n)(Something went wrong on my end: [\s\S]*)$/
const PROPOSAL = /(?:^|\n\n)(?:I'd like to run: |(This is a destructive action — please confirm: ))([\s\S]*)$/
const PROPOSED = /^(.*?) \(([\s\S]*)\)\.(?: Approve\?)?$/

/** Takes out of a reply what is shown in another way than as text. */
function partsOf(content: string): Pick<Said, 'text' | 'failure' | 'proposal' | 'acquisition' | 'isCutOff'> {
  if (content.endsWith(CUT_OFF)) {
    return { text: content.slice(0, -CUT_OFF.length).trimEnd(), isCutOff: true }
  }
  const acquisition = ACQUISITION.exec(content)
  if (acquisition) return { text: content.slice(0, acquisition.index), acquisition: acquisition[1] }
  const failure = FAILURE.exec(content)
  if (failure) return { text: content.slice(0, failure.index), failure: failure[1] }
  const proposal = PROPOSAL.exec(content)
  const [, title, summary = ''] = PROPOSED.exec(proposal?.[2] ?? '') ?? []
  if (!proposal || !title) return { text: content }
  return {
    text: content.slice(0, proposal.index),
    proposal: { title, summary, isDestructive: proposal[1] !== undefined },
  }
}
