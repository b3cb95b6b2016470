import { randomUUID } from 'node:crypto'
import type { NewTaskInput, Task, TaskFilter, TaskPatch, TaskStatus } from '../../contract/index.ts'
import { getActiveContext } from '../organisation/index.ts'
import { db, flag, json, table, value } from '../storage/index.ts'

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
  pipeline: json(),
  createdAt: value(),
  startedAt: value(),
  completedAt: value(),
  meta: json(),
  projectId: value(),
  workflowRunId: value(),
  workflowStepOrder: value(),
  flagged: flag(),
  flagReason: value(),
})

const CHANGEABLE = [
  'text',
  'status',
  'result',
  'error',
  'artifactPath',
  'startedAt',
  'completedAt',
  'meta',
  'flagged',
  'flagReason',
] as const satisfies readonly (keyof TaskPatch)[]

export function createTask(input: NewTaskInput): Task {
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
    meta: { webSearchUsed: false, streaming: false, retries: 0, tokensUsed: 0, ...input.meta },
    projectId,
    workflowRunId: input.workflowRunId ?? null,
    workflowStepOrder: input.workflowStepOrder ?? null,
  })
}

export const getTask = (id: string): Task | null => tasks.get(id)

const BRIEF_LENGTH = 200

/** The newest first, deleted ones included. */
export function listTasks(
  workspaceId: string,
  { status, agentId, limit, offset, brief }: TaskFilter = {},
): Task[] {
  const found = tasks.where(
    { workspaceId, status: status ?? undefined, agentId: agentId ?? undefined },
    'ORDER BY created_at DESC, rowid DESC LIMIT ? OFFSET ?',
    [limit ?? -1, offset ?? 0],
  )
  return brief ? found.map(task => ({ ...task, result: task.result.slice(0, BRIEF_LENGTH) })) : found
}

/** Null clears a field that can be empty and keeps any other. */
export function updateTask(id: string, patch: TaskPatch): Task | null {
  const kept = {
    status: patch.status ?? undefined,
    result: patch.result ?? undefined,
    meta: patch.meta ?? undefined,
  }
  return tasks.update(id, { ...patch, ...kept }, CHANGEABLE)
}

export const deleteTask = (id: string): boolean => tasks.remove(id)

/** The tasks that one workflow run has created, in the order of its steps. */
export function getWorkflowRunTasks(runId: string): Task[] {
  return tasks.all('WHERE workflow_run_id = ? ORDER BY workflow_step_order, rowid', [runId])
}

/** The record remembers what the task was, for whoever restores it. */
export function softDeleteTask(id: string): void {
  db.run(
    `UPDATE tasks SET status = 'deleted', deleted_at = CURRENT_TIMESTAMP,
       meta = json_set(meta, '$.formerStatus', status)
     WHERE id = ? AND status <> 'deleted'`,
    [id],
  )
}

/** The status from before the deletion is the caller's to know. */
export function restoreTask(id: string, originalStatus: TaskStatus = 'done'): void {
  db.run('UPDATE tasks SET status = ?, deleted_at = NULL WHERE id = ?', [originalStatus, id])
}

/** Answers the path of the artifact that the task leaves behind, if any. */
export function permanentlyDeleteTask(id: string): string | null {
  return artifactsOf(db.all('DELETE FROM tasks WHERE id = ? RETURNING artifact_path', [id]))[0] ?? null
}

/** Those of one project, with null those without a project, else all. Answers their artifacts' paths. */
export function permanentlyDeleteAllDeletedTasks(projectId?: string | null): string[] {
  const [which, values] = projectId === undefined ? ['', []] : ['AND project_id IS ?', [projectId]]
  return artifactsOf(
    db.all(`DELETE FROM tasks WHERE status = 'deleted' ${which} RETURNING artifact_path`, values),
  )
}

function artifactsOf(deleted: readonly { artifact_path: string | null }[]): string[] {
  return deleted.flatMap(task => task.artifact_path ?? [])
}
