import type { Task, TaskStatus } from '../../../../../contract/index.ts'
import { markOfWork } from '../../../../../contract/naming.ts'
import type { WorkState } from '../../../../shared/icons.tsx'
import { when } from '../../../lib/wording.ts'
import { UNSETTLED, WAITING } from '../../work/work.ts'

export const FILTERS = ['all', 'running', 'done', 'error', 'deleted'] as const
export type Filter = (typeof FILTERS)[number]

const LOOKS: Readonly<Record<TaskStatus, readonly [WorkState, string]>> = {
  running: ['running', 'Running'],
  paused_approval: ['waiting', 'Waiting'],
  paused_decision: ['waiting', 'Waiting'],
  waiting_join: ['queued', 'Queued'],
  pending: ['queued', 'Queued'],
  draft: ['draft', 'Draft'],
  done: ['done', 'Done'],
  error: ['failed', 'Failed'],
  cancelled: ['cancelled', 'Void'],
  deleted: ['cancelled', 'Deleted'],
}

export function lookOfTask(task: Task): { state: WorkState; word: string } {
  const [state, word] = LOOKS[task.status === 'deleted' ? restoredStatus(task) : task.status]
  return { state, word }
}

/**
 * The status of a deleted task after it was brought back. If it was running when it was deleted, it has ended since, or
 * never will.
 */
export function restoredStatus({ meta, error, result }: Task): TaskStatus {
  const { formerStatus = 'done' } = meta
  if (!UNSETTLED.includes(formerStatus)) return formerStatus
  if (error) return 'error'
  return result && formerStatus !== 'running' ? 'done' : 'cancelled'
}

/** The time that a row shows. Tasks that wait for the user have none, since what they need is shown instead. */
export function timeOfTask({ status, startedAt, createdAt, completedAt }: Task): string | null {
  if (status === 'running') return `since ${when(startedAt ?? createdAt)}`
  return WAITING.includes(status) ? null : when(completedAt ?? createdAt)
}

export function remarksOn(task: Task): readonly string[] {
  return [markOfWork(task), leftBehind(task), task.flagged && 'flagged'].filter(
    each => typeof each === 'string',
  )
}

/** What has failed may have reached somebody all the same, and would else be asked for again. */
function leftBehind({ status, meta: { changed = [], unanswered } }: Task): string | undefined {
  if (status !== 'error' && status !== 'cancelled') return undefined
  if (unanswered) return 'perhaps done'
  return changed.length > 0 ? 'partly done' : undefined
}

/** Why a task isn't going on: what it waits for, or why it has ended. Videos have their error in the result. */
export function whyNotGoingOn({ status, text, error, result, meta, waitsFor }: Task): string {
  if (status === 'running') return waitsFor ?? ''
  if (status === 'paused_approval') return 'Needs your approval to begin'
  if (status === 'paused_decision') return `Has chosen “${meta.step?.branch}” and needs your word`
  if (status === 'waiting_join') return text.split('\n').at(-1) ?? ''
  if (status === 'error') return error || result
  return (status === 'cancelled' && error) || ''
}

export const isIn = (filter: Filter, { status }: Task): boolean =>
  filter === 'all' ? status !== 'deleted' : status === filter

/**
 * The order of the list: first tasks at work, the oldest at the top, so that none moves until it ends; then those that
 * wait for the user; then the newest.
 */
export function tasksInOrder(tasks: readonly Task[]): Task[] {
  const keyed = tasks.map(task => ({ task, rank: rankOf(task), time: orderOf(task) }))
  keyed.sort((a, b) => a.rank - b.rank || compare(a.time, b.time) * (a.rank === 0 ? 1 : -1))
  return keyed.map(({ task }) => task)
}

function rankOf({ status }: Task): number {
  if (status === 'running') return 0
  return WAITING.includes(status) ? 1 : 2
}

export const orderOf = ({ status, startedAt, createdAt, completedAt }: Task): string =>
  (status === 'running' ? startedAt : completedAt) ?? createdAt

const compare = (a: string, b: string): number => Number(a > b) - Number(a < b)
