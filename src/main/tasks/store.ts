import { randomUUID } from 'node:crypto'
import type { NewTaskInput, Task, TaskFilter, TaskPatch, TaskStatus } from '../../contract/index.ts'
import { getActiveContext } from '../organisation/index.ts'
import { db, flag, json, table, value } from '../storage/index.ts'
import { tasksChanged } from './changes.ts'
import { withEnd } from './ends.ts'

const NEW_META = { webSearchUsed: false, streaming: false, retries: 0, tokensUsed: 0 }

const tasks = table<Task>('tasks', {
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
})

export function createTask(input: NewTaskInput): Task {
  tasksChanged()
  const { projectId = getActiveContext().projectId } = input
  return tasks.insert({
    id: randomUUID(),
    workspaceId: input.workspaceId,
    text: input.text,
    status: input.status ?? 'pending',
    agentId: input.agentId,
    agentName: input.agentName,
    agentColor: input.agentColor,
    pipeline: input.pipeline ?? null,
    createdAt: new Date().toISOString(),
    meta: { ...NEW_META, ...input.meta },
    projectId,
    workflowRunId: input.workflowRunId ?? null,
    workflowStepOrder: input.workflowStepOrder ?? null,
  })
}

export function getTask(id: string): Task | null {
  const task = tasks.get(id)
  return task && withEnd(task)
}

const BRIEF_LENGTH = 200

/** The newest first, deleted ones included. */
export function listTasks(
  workspaceId: string,
  { status, agentId, limit, offset, brief }: TaskFilter = {},
): Task[] {
  const found = tasks
    .where(
      { workspaceId, status: status ?? undefined, agentId: agentId ?? undefined },
      'ORDER BY created_at DESC, rowid DESC LIMIT ? OFFSET ?',
      [limit ?? -1, offset ?? 0],
    )
    .map(withEnd)
    .filter(task => !status || task.status === status)
  return brief ? found.map(task => ({ ...task, result: task.result.slice(0, BRIEF_LENGTH) })) : found
}

/** A deleted task stays deleted, though its agent may still be at work: it remembers what it would be. */
export function updateTask(id: string, patch: TaskPatch): Task | null {
  const task = getTask(id)
  if (!task) return null
  tasksChanged()
  if (task.status !== 'deleted') return tasks.update(id, patch)
  const { status = task.meta.formerStatus, meta = task.meta, ...changes } = patch
  return tasks.update(id, { ...changes, meta: { ...meta, formerStatus: status } })
}

export function deleteTask(id: string): boolean {
  tasksChanged()
  return tasks.remove(id)
}

/** The tasks that one workflow run has created, in the order of its steps. */
export function getWorkflowRunTasks(runId: string): Task[] {
  return tasks.all('WHERE workflow_run_id = ? ORDER BY workflow_step_order, rowid', [runId])
}

/** The record remembers what the task was. */
export function softDeleteTask(id: string): void {
  tasksChanged()
  db.run(
    `UPDATE tasks SET status = 'deleted', deleted_at = CURRENT_TIMESTAMP,
       meta = json_set(meta, '$.formerStatus', status)
     WHERE id = ? AND status <> 'deleted'`,
    [id],
  )
}

/** The given status is for tasks whose record doesn't remember theirs. */
export function restoreTask(id: string, originalStatus: TaskStatus = 'done'): void {
  const task = getTask(id)
  if (task?.status !== 'deleted') return
  tasksChanged()
  db.run(
    "UPDATE tasks SET status = ?, deleted_at = NULL, meta = json_remove(meta, '$.formerStatus') WHERE id = ?",
    [statusAfter(task, task.meta.formerStatus ?? originalStatus), id],
  )
}

const AT_REST: readonly TaskStatus[] = ['pending', 'draft', 'done', 'error', 'cancelled']

/** Nobody goes on with a task that was deleted at work. */
function statusAfter({ error, result }: Task, former: TaskStatus): TaskStatus {
  if (AT_REST.includes(former)) return former
  if (error) return 'error'
  // What had been written of an answer that never ended isn't one.
  return result && former !== 'running' ? 'done' : 'cancelled'
}

/** Answers the path of the artifact that the task leaves behind, if any. */
export function permanentlyDeleteTask(id: string): string | null {
  tasksChanged()
  return artifactsOf(db.all('DELETE FROM tasks WHERE id = ? RETURNING artifact_path', [id]))[0] ?? null
}

/** Those of one project, with null those without a project, else all. Answers their artifacts' paths. */
export function permanentlyDeleteAllDeletedTasks(projectId?: string | null): string[] {
  tasksChanged()
  const [which, values] = projectId === undefined ? ['', []] : ['AND project_id IS ?', [projectId]]
  return artifactsOf(
    db.all(`DELETE FROM tasks WHERE status = 'deleted' ${which} RETURNING artifact_path`, values),
  )
}

function artifactsOf(deleted: readonly { artifact_path: string | null }[]): string[] {
  return deleted.flatMap(task => task.artifact_path ?? [])
}
