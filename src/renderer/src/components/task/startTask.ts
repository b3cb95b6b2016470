import { WEB_SEARCH } from '../../../../contract/ai.ts'
import type { Agent, MediaTaskResult, OkResult, Task } from '../../../../contract/index.ts'
import { DEFAULT_WS_ID } from '../../../../contract/workspace.ts'
import { failureSentence, messageOf } from '../../../shared/index.ts'
import { setActiveTask } from './activeTask.ts'

interface TaskOrder {
  readonly agent: Agent
  readonly text: string
  /** If provider and model are empty, the application chooses them, also when the task is tried again. */
  readonly providerId: string
  readonly model: string
  /** If absent, the task belongs to the active project. */
  readonly projectId?: string | null
}

export type Started = OkResult<{ taskId: string }, { taskId?: string }>

/** Has an agent write an answer. Resolves once the task runs. */
export async function startTask({ agent, text, projectId, ...chosen }: TaskOrder): Promise<Started> {
  const { id: agentId, name: agentName, color: agentColor, workspaceId } = agent
  const input = { workspaceId, text, agentId, agentName, agentColor, projectId, meta: chosen }
  return dispatchTask(await window.tavik.tasks.create(input))
}

/** Gives a task to a model, for the first time or again. */
export async function dispatchTask(task: Task): Promise<Started> {
  const { id: taskId, agentId, text, projectId, meta } = task
  const { providerId = '', model = '' } = meta as Partial<TaskOrder>
  const { agents, ai, tasks } = window.tavik
  // What its agent may use now, also when the task is tried again. Vendors without web search ignore it.
  const mayUse = (await agents.get(agentId))?.aiPermissions.allowedTools
  const tools = mayUse?.includes(WEB_SEARCH.name) ? [WEB_SEARCH] : undefined
  const answer = ai
    .dispatch(taskId, agentId, text, providerId, model, tools, projectId)
    .catch(error => ({ success: false, error: messageOf(error) }))

  // The answer comes only at the end, but the record says at once that the work has begun.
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

/**
 * For requests that are answered only when the work is over. Their task exists before that, as the agent's newest one,
 * and is the result here.
 */
export async function taskBegunBy(
  agentId: string,
  ask: () => Promise<MediaTaskResult | Started>,
): Promise<Started> {
  const newest = async () => (await window.tavik.tasks.list(DEFAULT_WS_ID, { agentId, limit: 1 }))[0]?.id
  const before = await newest()
  const answer = ask()
  // If nobody waits for the answer any more, a failure is only in the task's record.
  answer.catch(() => {})
  const taskId = await newest()
  if (taskId && taskId !== before) return { ok: true, taskId }
  const result = await answer
  if (result.ok) return { ok: true, taskId: result.taskId }
  return { ok: false, error: failureSentence(result) ?? '' }
}
