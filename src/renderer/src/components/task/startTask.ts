import type { Agent, OkResult, Task, VendorTool } from '../../../../contract/index.ts'
import { failureSentence, messageOf } from '../../../shared/index.ts'
import { setActiveTask } from './activeTask.ts'

interface TaskOrder {
  readonly agent: Agent
  readonly text: string
  /** Empty, as the model can be: left to the application, also when the task is tried again. */
  readonly providerId: string
  readonly model: string
  readonly tools?: readonly VendorTool[]
  /** Absent: the active project. */
  readonly projectId?: string | null
}

export type Started = OkResult<{ taskId: string }, { taskId?: string }>

/** Has an agent write an answer. Answers once the task runs. */
export async function startTask({ agent, text, projectId, ...chosen }: TaskOrder): Promise<Started> {
  const { id: agentId, name: agentName, color: agentColor, workspaceId } = agent
  const input = { workspaceId, text, agentId, agentName, agentColor, projectId, meta: chosen }
  return dispatchTask(await window.tavik.tasks.create(input))
}

/** Hands a task to a model, for the first time or again. */
export async function dispatchTask(task: Task): Promise<Started> {
  const { id: taskId, agentId, text, projectId, meta } = task
  const { providerId = '', model = '', tools } = meta as Partial<TaskOrder>
  const { ai, tasks } = window.tavik
  const answer = ai
    .dispatch(taskId, agentId, text, providerId, model, tools, projectId)
    .catch(error => ({ success: false, error: messageOf(error) }))

  // The answer comes at the end; that the work has begun is in the record at once.
  const record = await tasks.get(taskId)
  if (record && record.startedAt !== task.startedAt) {
    setActiveTask({ taskId, providerId: record.meta.askedProviderId })
    return { ok: true, taskId }
  }
  const error = failureSentence(await answer)
  if (error === null) return { ok: true, taskId }
  await tasks.update(taskId, { status: 'error', error })
  return { ok: false, taskId, error }
}
