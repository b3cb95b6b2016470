/*
 * Brings tasks, memory notes and open anomaly flags into one common shape, with an id, a name and,
 * depending on the kind, further text or a short description. Task texts are cut in the query
 * itself, so long ones aren't loaded whole.
 */
import type { TaskStatus } from '../../../contract/index.ts'
import { listVaultNotes, resolveScopeForProject } from '../../memory/index.ts'
import { getActiveContext } from '../../organisation/index.ts'
import { db } from '../../storage/index.ts'
import { firstWords, localMinute } from '../../text/index.ts'
import { listAnomalyFlags } from '../../trust/index.ts'
import type { Told } from './matchText.ts'

/** As much of a task's text is searched. */
const TASK_CHARS = 1000

interface ToldTask extends Told {
  readonly status: TaskStatus
}

/** The newest first, as all that follow. */
export const tasksIn = (workspaceId: string): readonly ToldTask[] =>
  db
    .all<Pick<ToldTask, 'id' | 'status'> & { readonly text: string; readonly createdAt: string }>(
      `SELECT id, status, substr(text, 1, ${TASK_CHARS}) AS text, created_at AS createdAt FROM tasks
       WHERE workspace_id = ? ORDER BY created_at DESC, rowid DESC`,
      [workspaceId],
    )
    .map(({ id, status, text, createdAt }) => ({
      id,
      status,
      name: firstWords(text, TASK_CHARS),
      about: `${stateOf(status)}, ${localMinute(new Date(createdAt))}`,
    }))

/**
 * An 'error' is told as 'failed'; in other states underscores become spaces, as 'a_b' becomes 'a
 * b'.
 */
export const stateOf = (status: TaskStatus): string =>
  status === 'error' ? 'failed' : status.replaceAll('_', ' ')

/**
 * Stands for no limit where listVaultNotes wants a number.
 */
const ALL = Number.MAX_SAFE_INTEGER

/** What the memory view lists: everybody's, and those of the active project, by the ids that they have there. */
export function notesInView(): readonly Told[] {
  // In the default scope there is no second list, or the shared notes would come twice. Where a
  // project note has the id of a shared one, it gets a prefix: 'x' in both gives 'x' and
  // 'project/x'. An id without a clash stays bare.
  const scope = resolveScopeForProject(getActiveContext().projectId)
  const shared = listVaultNotes(ALL)
  const own = scope.type === 'default' ? [] : listVaultNotes(ALL, scope)
  const taken = new Set(shared.map(note => note.id))
  return [
    ...shared,
    ...own.map(note => (taken.has(note.id) ? { ...note, id: `project/${note.id}` } : note)),
  ].map(({ id, title, tags, preview, agentName, createdAt }) => ({
    id,
    name: title,
    text: [...tags, preview].join('\n'),
    about: `${agentName}, ${localMinute(new Date(createdAt))}`,
  }))
}

/**
 * The flagged entry serves as the name, and the reason as the text.
 */
export const openFlags = (): readonly Told[] =>
  listAnomalyFlags('open').map(({ id, flaggedEntry, reason }) => ({ id, name: flaggedEntry, text: reason }))
