import type { TaskStatus } from '../../../../contract/index.ts'
import { STRANGERS } from '../../../../contract/workOf.ts'
import { searchNotes } from '../../../agentWork/memory/index.ts'
import { db, soundJson } from '../../../frame/storage/index.ts'
import { firstWords, localMinute } from '../../../frame/text/index.ts'
import { listAnomalyFlags } from '../../../records/trust/index.ts'
import type { Named } from './match.ts'
import type { Told } from './matchText.ts'

/** How much of a task's text is searched. */
const TASK_CHARS = 1000

interface ToldTask extends Told {
  readonly status: TaskStatus
}

const META = soundJson('meta')

/** The title of a part of a study, as lists have it; null for other tasks. */
const STUDY = `${META} ->> '$.step.workflowName' || ': ' || (${META} ->> '$.step.study.part')`

/** With the plus sign, these are looked up by themselves, not among all tasks of the workspace. */
const BEGUN = 'id >= ?1 AND id < ?1 || char(1114111) AND +workspace_id = ?2'

/**
 * The tasks, or those whose ids begin so, the newest first. Only the user's request is searched, and not what others have
 * handed to a task.
 */
export const tasksIn = (workspaceId: string, beginning = ''): readonly ToldTask[] =>
  beginning ? tasksWhere(BEGUN, beginning, workspaceId) : tasksWhere('workspace_id = ?', workspaceId)

/**
 * Every task that can be called like this one, and it itself. Of all others only the text is read, which takes a tenth of
 * the time. What is done to learn has a title that stands nowhere in its text.
 */
export function tasksCalled({ id, name }: Named, workspaceId: string): readonly ToldTask[] {
  const words = `%${(name ?? '').slice(0, 200).replace(/[^\p{L}\p{M}\p{N}]+/gu, '%')}%`
  const found = tasksWhere('workspace_id = ? AND text LIKE ?', workspaceId, words)
  return found.some(task => task.id === id) ? found : tasksIn(workspaceId)
}

const tasksWhere = (which: string, ...values: readonly string[]): readonly ToldTask[] =>
  db
    .all<Pick<ToldTask, 'id' | 'status' | 'workOf'> & { readonly text: string; readonly createdAt: string }>(
      `SELECT id, status, agent_id || iif(${META} ->> '$.isFromOutside', ' ${STRANGERS}', '') AS workOf,
         created_at AS createdAt,
         substr(coalesce(${STUDY}, ${META} ->> '$.step.request', text), 1, ${TASK_CHARS}) AS text FROM tasks
       WHERE ${which} ORDER BY created_at DESC, rowid DESC`,
      [...values],
    )
    .map(({ id, status, workOf, text, createdAt }) => ({
      id,
      status,
      workOf,
      name: firstWords(text, TASK_CHARS),
      about: `${statusInWords(status)}, ${localMinute(new Date(createdAt))}`,
    }))

export const statusInWords = (status: TaskStatus): string =>
  status === 'error' ? 'failed' : status.replaceAll('_', ' ')

/** What the memory view lists, by the ids that they have there. */
export const notesInView = (): readonly Told[] =>
  searchNotes().map(({ id, title, text, agentName, agentId, createdAt }) => ({
    id,
    workOf: agentId,
    name: title,
    text,
    about: `${agentName}, ${localMinute(new Date(createdAt))}`,
  }))

export const openFlags = (): readonly Told[] =>
  listAnomalyFlags('open').map(({ id, flaggedEntry, reason, targetAgentId }) => ({
    id,
    name: flaggedEntry,
    text: reason,
    workOf: targetAgentId,
  }))
