import { randomUUID } from 'node:crypto'
import type { NewTaskInput, Task, TaskFilter, TaskPatch, TaskStatus } from '../../../contract/index.ts'
import { ExplainedError, isFileHeld } from '../../frame/errors/index.ts'
import { db, flag, json, soundJson, table, value } from '../../frame/storage/index.ts'
import { moveArtifactToDeleted } from '../artifacts/index.ts'
import { getActiveContext } from '../organisation/index.ts'
import { forgetTaskTexts } from '../trust/index.ts'
import { tasksChanged } from './changes.ts'
import { withEnd } from './ends.ts'
import { hasOutsideWords } from './outsideWords.ts'

const NEW_META = { webSearchUsed: false, streaming: false, retries: 0, tokensUsed: 0 }

const columns: Parameters<typeof table<Omit<Task, 'waitsFor'>>>[1] = {
  id: value(),
  workspaceId: value(),
  text: value(),
  status: value(),
  agentId: value(),
  agentName: value(),
  agentColor: value(),
  result: value(),
  error: value(),
  artifactPath: value(),
  pipeline: json(undefined, null),
  createdAt: value(),
  startedAt: value(),
  completedAt: value(),
  meta: json(undefined, NEW_META),
  projectId: value(),
  workflowRunId: value(),
  workflowStepOrder: value(),
  flagged: flag(),
  flagReason: value(),
}

const tasks = table('tasks', columns)

/** Without the end of long results: of a list, one of 10 MB would take longer than all others. */
const briefly = table('tasks', {
  ...columns,
  result: { ...columns.result, select: 'substr(result, 1, 200)' },
})

const META = soundJson('meta')

/** Leaves out, in a query, what agents do only to learn. */
export const NO_STUDY = `${META} ->> '$.step.study' IS NULL`

export function createTask(input: NewTaskInput): Task {
  const id = randomUUID()
  tasksChanged(id)
  const { projectId = getActiveContext().projectId } = input
  return tasks.insert({
    id,
    workspaceId: input.workspaceId,
    text: input.text,
    status: input.status ?? 'pending',
    agentId: input.agentId,
    agentName: input.agentName,
    agentColor: input.agentColor,
    pipeline: input.pipeline ?? null,
    createdAt: new Date().toISOString(),
    meta: {
      ...NEW_META,
      ...(hasOutsideWords(input.text) && { isFromOutside: true }),
      ...input.meta,
    },
    projectId,
    workflowRunId: input.workflowRunId ?? null,
    workflowStepOrder: input.workflowStepOrder ?? null,
  })
}

export function getTask(id: string): Task | null {
  const task = tasks.get(id)
  return task && withEnd(task)
}

/** When a task ended, or when it was created if it hasn't ended. This has to be written exactly like the index. */
const AT = 'COALESCE(completed_at, created_at)'

/**
 * Tasks that come after a given one. If that one has been removed meanwhile, all others of the same time count as after
 * it.
 */
const PAST = `AND ${AT} <= ? AND (${AT}, rowid) < (?, COALESCE((SELECT rowid FROM tasks WHERE id = ?), ${Number.MAX_SAFE_INTEGER}))`

/** The tasks of a workspace, the newest first, deleted ones included. */
export function listTasks(
  workspaceId: string,
  { ids, status, agentId, limit, past, brief }: TaskFilter = {},
): Task[] {
  // With the plus sign, ids are looked up by themselves, not among all tasks of the workspace.
  const [among, values] = ids
    ? ['AND id IN (SELECT value FROM json_each(?)) AND +workspace_id = ?', [JSON.stringify(ids), workspaceId]]
    : ['AND workspace_id = ?', [workspaceId]]
  const [after, place] = past ? [PAST, [past.at, past.at, past.id]] : ['', []]
  const found = (brief ? briefly : tasks)
    .where(
      { status: status ?? undefined, agentId: agentId ?? undefined },
      `${among} ${after} ORDER BY ${past === undefined ? 'created_at' : AT} DESC, rowid DESC LIMIT ?`,
      [...values, ...place, limit ?? -1],
    )
    .map(withEnd)
    .filter(task => !status || task.status === status)
  return brief ? found.map(inBrief) : found
}

/** A task without the long texts that only its own sheet shows, and its agent. */
const inBrief = (task: Task): Task => ({
  ...task,
  meta: {
    ...task.meta,
    sent: undefined,
    paused: undefined,
    step: task.meta.step && { ...task.meta.step, plain: undefined, original: undefined },
  },
})

export function countTasks(workspaceId: string): Partial<Record<TaskStatus, number>> {
  const counts = db.all<{ status: TaskStatus; count: number }>(
    'SELECT status, count(*) AS count FROM tasks WHERE workspace_id = ? GROUP BY status',
    [workspaceId],
  )
  return Object.fromEntries(counts.map(({ status, count }) => [status, count]))
}

/**
 * Changes a task. If it is deleted it stays so, though its agent may still be at work; the record then only remembers
 * what status it would have.
 */
export function updateTask(
  id: string,
  patch: TaskPatch & Partial<Pick<Task, 'agentId' | 'agentName' | 'agentColor'>>,
): Task | null {
  const task = getTask(id)
  if (!task) return null
  tasksChanged(id)
  if (task.status !== 'deleted') return tasks.update(id, patch)
  const { status = task.meta.formerStatus, meta = task.meta, ...changes } = patch
  return tasks.update(id, { ...changes, meta: { ...meta, formerStatus: status } })
}

let whenPurged = (_ids: readonly string[]): void => {}

/** Hands in what else goes with tasks that are removed for good. */
export function alsoPurge(forget: typeof whenPurged): void {
  whenPurged = forget
}

/** From its tasks, a run under way knows what is done, and whose words it has read. */
const IS_NEEDED = `EXISTS (SELECT 1 FROM workflow_runs AS runs
  WHERE runs.id = workflow_run_id AND runs.status NOT IN ('completed', 'failed'))`

const STILL_NEEDED =
  'A workflow that is under way still needs what it has done so far. Delete that for good once its run has ended.'

export const deleteTask = (id: string): boolean => purge(`id = ? AND NOT ${IS_NEEDED}`, [id]).length > 0

/** The tasks that one workflow run has created, or those with one of these statuses, in the order of its steps. */
export function getWorkflowRunTasks(runId: string, ...statuses: readonly TaskStatus[]): Task[] {
  const [which, values] =
    statuses.length > 0
      ? ['AND status IN (SELECT value FROM json_each(?))', [JSON.stringify(statuses)]]
      : ['', []]
  return tasks
    .all(`WHERE workflow_run_id = ? ${which} ORDER BY workflow_step_order, rowid`, [runId, ...values])
    .map(withEnd)
}

/** Deletes a task, but keeps its record, which remembers the status that the task had. */
export function softDeleteTask(id: string): void {
  tasksChanged(id)
  db.run(
    `UPDATE tasks SET status = 'deleted', deleted_at = CURRENT_TIMESTAMP,
       meta = json_set(${META}, '$.formerStatus', status)
     WHERE id = ? AND status <> 'deleted'`,
    [id],
  )
}

/** Brings a deleted task back. The given status is for tasks whose record doesn't remember theirs. */
export function restoreTask(id: string, originalStatus: TaskStatus = 'done'): void {
  const task = getTask(id)
  if (task?.status !== 'deleted') return
  tasksChanged(id)
  db.run(
    `UPDATE tasks SET status = ?, deleted_at = NULL, meta = json_remove(${META}, '$.formerStatus') WHERE id = ?`,
    [statusAfter(task, task.meta.formerStatus ?? originalStatus), id],
  )
}

const AT_REST: readonly TaskStatus[] = ['pending', 'draft', 'done', 'error', 'cancelled']

/** The status of a task that is brought back. If it was running when it was deleted, nobody goes on with it. */
function statusAfter({ error, result }: Task, former: TaskStatus): TaskStatus {
  if (AT_REST.includes(former)) return former
  if (error) return 'error'
  // If it was still running, its result is an unfinished answer, so it isn't done.
  return result && former !== 'running' ? 'done' : 'cancelled'
}

/** Removes a task for good, once its artifact was moved aside. */
export const permanentlyDeleteTask = (id: string): void => discard('id = ?', [id])

/** Removes deleted tasks for good: those of a project, those of no project with null, or else all. */
export function permanentlyDeleteAllDeletedTasks(projectId?: string | null): void {
  const [which, values] = projectId === undefined ? ['', []] : ['AND project_id IS ?', [projectId]]
  discard(`status = 'deleted' ${which}`, values)
}

/**
 * Removes tasks with their artifacts. Windows doesn't let one go that another program has open: it stays with its task,
 * so that both can be removed later. So does what a run under way needs.
 */
function discard(which: string, values: readonly (string | null)[]): void {
  const found = db.all<Pick<Task, 'id' | 'artifactPath'> & { readonly isNeeded: number }>(
    `SELECT id, artifact_path AS artifactPath, ${IS_NEEDED} AS isNeeded FROM tasks WHERE ${which}`,
    values,
  )
  const failures: unknown[] = []
  const free = found.filter(({ artifactPath, isNeeded }) => {
    if (isNeeded) return false
    try {
      // Nobody can use the windows meanwhile, so only the first one is waited for.
      if (artifactPath) moveArtifactToDeleted(artifactPath, failures.length === 0)
      return true
    } catch (error) {
      failures.push(error)
      return !isFileHeld(error)
    }
  })
  purge('id IN (SELECT value FROM json_each(?))', [JSON.stringify(free.map(({ id }) => id))])
  if (failures.length > 0) throw failures[0]
  if (found.some(({ isNeeded }) => isNeeded)) {
    throw new ExplainedError(free.length > 0 ? `All else was deleted. ${STILL_NEEDED}` : STILL_NEEDED)
  }
}

function purge(which: string, values: readonly (string | null)[]) {
  const purged = db.transaction(() => {
    // Whoever runs it again is still told that something had left.
    db.run(
      `UPDATE workflow_runs SET has_lost_changes = 1 WHERE id IN (SELECT workflow_run_id FROM tasks
         WHERE (${which}) AND (${META} ->> '$.changed[0]' IS NOT NULL OR ${META} ->> '$.unanswered' IS NOT NULL))`,
      values,
    )
    const removed = db.all<Pick<Task, 'id'>>(`DELETE FROM tasks WHERE ${which} RETURNING id`, values)
    forgetTaskTexts(removed.map(({ id }) => id))
    return removed
  })
  const ids = purged.map(({ id }) => id)
  tasksChanged(...ids)
  whenPurged(ids)
  return purged
}
