import type { ApprovalItem, Task } from '../../../contract/index.ts'
import { titleOf } from '../../../contract/naming.ts'
import { inputOf, requestOf } from '../../../contract/tasks.ts'
import { workOfTask } from '../../../contract/workOf.ts'
import { DEFAULT_WS_ID, db } from '../../frame/storage/index.ts'
import { clip } from '../../frame/text/index.ts'
import { listTasks } from '../tasks/index.ts'
import { approvalsChanged } from './changed.ts'
import { acquisitionOutcome, listOpenSets } from './sets.ts'

type Ephemeral = Pick<ApprovalItem, 'id' | 'kind' | 'summary' | 'agentId'> & { readonly createdAt: string }

/** Questions that end with this process, such as one about an action on the screen. */
const ephemerals = new Map<string, Ephemeral>()

/** `agentId` says whose work the summary quotes, if it does. */
export function registerEphemeral(id: string, kind: string, summary: string, agentId?: string): void {
  ephemerals.set(id, { id, kind, summary, agentId, createdAt: new Date().toISOString() })
  // Not the summary, which can name a mail by its subject.
  console.log(`[Approvals] ephemeral registered: ${kind}`)
  approvalsChanged()
}

export function removeEphemeral(id: string): void {
  ephemerals.delete(id)
  approvalsChanged()
}

/** Everything that waits for the user and, unless `pendingOnly`, what has waited before. */
export const listApprovals = (pendingOnly = false): ApprovalItem[] => [
  ...[...ephemerals.values()].map(
    (entry): ApprovalItem => ({
      ...entry,
      entity_table: 'in-memory',
      entity_id: entry.id,
      session_id: null,
      durable: 0,
      created_at: entry.createdAt,
      pending: true,
      sessionScoped: true,
    }),
  ),
  ...listWorkflowStepApprovals(),
  ...listDurable(pendingOnly),
]

export const pendingCount = (): number => listApprovals(true).length

const LONGEST_HEADLINE = 140
const LONGEST_INPUT = 400

/** The first line of a text that isn't blank. */
export const stepHeadline = (text: string): string =>
  clip(/\S.*/.exec(text)?.[0].trim() ?? '', LONGEST_HEADLINE)

function listWorkflowStepApprovals(): ApprovalItem[] {
  const waiting = (['paused_approval', 'paused_decision'] as const).flatMap(status =>
    listTasks(DEFAULT_WS_ID, { status, brief: true }),
  )
  return waiting.map(task => {
    const { study, subject, sender, corrected = 0 } = task.meta.step ?? {}
    const input = inputOf(task).trim()
    return {
      // A step can wait twice: before it begins, and later with a question of its own. These are two entries.
      id: `workflow-step:${task.id}${task.meta.asks ? `:${task.meta.step?.corrected}` : ''}`,
      kind: task.status === 'paused_decision' ? 'workflow-decision' : 'workflow-step',
      entity_table: 'tasks',
      entity_id: task.id,
      session_id: null,
      summary: summaryOf(task),
      question: task.meta.asks,
      agentId: workOfTask(task),
      // The parts of a study hand long texts to each other, which only its agents need.
      input: study ? undefined : clip(input, LONGEST_INPUT),
      subject: subject || undefined,
      sender: sender || undefined,
      corrected,
      durable: 0,
      created_at: task.createdAt,
      pending: true,
    }
  })
}

function summaryOf(task: Task): string {
  const { step, asks } = task.meta
  if (asks) return `Workflow "${step?.workflowName}" — ${asks.title}`
  if (step?.study) {
    const what = `${titleOf(task)} (${step.study.learner} learns)`
    return task.status === 'paused_decision' ? `${what} — ${whatWaits(task)}` : what
  }
  // Quotes only what the step itself was asked. What other steps have handed to it could be anybody's words.
  return `Workflow "${step?.workflowName}" — ${whatWaits(task)}: ${stepHeadline(step?.name ?? requestOf(task))}`
}

const whatWaits = ({ agentName, meta, status }: Task): string =>
  status === 'paused_decision'
    ? `${agentName} has chosen “${meta.step?.branch}”`
    : `step awaiting approval (${agentName})`

type Listing = () => readonly { readonly id: string }[]

/** What a record is about that waits for the user, and whose work that is. */
export interface Subject {
  readonly name: string
  readonly agentId: string
}

interface Kind {
  /** The records that still wait. */
  readonly list: Listing
  /** How the user has decided on a record that no longer waits; null if nobody knows. */
  readonly outcomeOf: (entityId: string) => string | null
  readonly subjectOf?: (entityId: string) => Subject | null
}

/** The kinds of records that can wait for a decision. */
const kinds = new Map<string, Kind>([
  ['skill-acquisition', { list: listOpenSets, outcomeOf: acquisitionOutcome }],
])

/** Adds a kind of records that belongs to another subsystem. */
export const registerWaiting = (name: string, kind: Kind): unknown => kinds.set(name, kind)

/** The records of a kind that wait for the user. */
export const listWaiting = (kind: string): (Subject & { readonly id: string })[] => {
  const { list, subjectOf } = kinds.get(kind) ?? {}
  return (list?.() ?? []).flatMap(({ id }) => {
    const subject = subjectOf?.(id)
    return subject ? { id, ...subject } : []
  })
}

function listDurable(pendingOnly: boolean): ApprovalItem[] {
  const waiting = [...kinds].flatMap(([kind, { list }]) => list().map(({ id }) => `${kind} ${id}`))
  return db
    .all<Omit<ApprovalItem, 'pending'> & { readonly pending: number }>(
      `SELECT *, kind || ' ' || entity_id IN (SELECT value FROM json_each(?)) AS pending
       FROM pending_approvals WHERE durable = 1 AND (pending OR NOT ?) ORDER BY created_at DESC, rowid DESC`,
      [JSON.stringify(waiting), Number(pendingOnly)],
    )
    .map(entry => ({ ...entry, agentId: kinds.get(entry.kind)?.subjectOf?.(entry.entity_id)?.agentId }))
    .map(entry => (entry.pending ? { ...entry, pending: true } : settled(entry)))
}

/** An entry that no longer waits. Its summary was written while it did, and says so at its end. */
const settled = (entry: Omit<ApprovalItem, 'pending'>): ApprovalItem => ({
  ...entry,
  pending: false,
  summary: entry.summary.replace(/ awaiting (ratification|your scores)/, ''),
  outcome: kinds.get(entry.kind)?.outcomeOf(entry.entity_id) ?? undefined,
})
