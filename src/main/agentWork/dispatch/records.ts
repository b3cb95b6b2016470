import { basename } from 'node:path'
import { MOST_TOKENS } from '../../../contract/agents.ts'
import type { Agent, AppEventType } from '../../../contract/index.ts'
import { markOfWork } from '../../../contract/naming.ts'
import { addEvent } from '../../frame/events/index.ts'
import { db, sessionLog, writeWhenRoom } from '../../frame/storage/index.ts'
import { type EarlyEnd, isNamedCloud, type ProviderAdapter, type Usage } from '../../models/asking/index.ts'
import { incrementAgentTaskCount } from '../../records/agents/index.ts'
import { writeArtifact } from '../../records/artifacts/index.ts'
import { endTask, getTask, updateTask } from '../../records/tasks/index.ts'
import { recordTaskOutcome } from '../../records/trust/index.ts'
import { rememberTask } from '../memory/index.ts'
import { isRefusalResponse } from './refusal.ts'
import type { AiDispatchRequest } from './run.ts'

/** A task in the hands of its agent and of a model. */
export interface Work extends AiDispatchRequest {
  readonly agent: Agent
  readonly adapter: ProviderAdapter
}

export function recordStart(work: Work): void {
  const { taskId, agent, model, adapter } = work
  db.transaction(() => {
    const meta = getTask(taskId)?.meta
    updateTask(taskId, {
      status: 'running',
      startedAt: now(),
      completedAt: null,
      error: null,
      meta: meta && { ...meta, askedProviderId: adapter.id },
    })
    report(work, 'TaskStarted', { model, provider: adapter.name })
  })
  sessionLog('TASK_STARTED', { agent: agent.name, taskId: taskId.slice(0, 8) })
}

/** Notes that another provider has taken the task over. */
export function recordProvider({ taskId, adapter }: Work): void {
  const meta = getTask(taskId)?.meta
  if (meta) updateTask(taskId, { meta: { ...meta, askedProviderId: adapter.id } })
}

/** Notes what a model has used. If that fails, the answer isn't lost for it. */
export function recordUsage(taskId: string, { inputTokens, outputTokens }: Usage): void {
  try {
    const meta = getTask(taskId)?.meta
    const used = { tokensUsed: inputTokens + outputTokens, tokensIn: inputTokens, tokensOut: outputTokens }
    if (meta) updateTask(taskId, { meta: { ...meta, ...used } })
    console.log(`[Telemetry] task ${taskId.slice(0, 8)} usage in=${inputTokens} out=${outputTokens}`)
  } catch (error) {
    console.warn('[Telemetry] usage capture failed:', error)
  }
}

/**
 * Notes that the answer contains what strangers have written on the web. On a full disk the note waits, so that the
 * answer isn't lost.
 */
export function recordSearch(taskId: string): void {
  writeWhenRoom(`the search for task ${taskId}`, () => {
    const meta = getTask(taskId)?.meta
    if (meta) updateTask(taskId, { meta: { ...meta, webSearchUsed: true } })
  })
}

export const NOT_STORED =
  'The disk is full, or another program holds the database. See to that before you quit DuvevOV, and the result of this task is stored.'

export function recordResult(work: Work, result: string, cutOff?: string): void {
  const completedAt = now()
  const meanwhile = { status: 'error', error: NOT_STORED, result, completedAt } as const
  endTask(work.taskId, meanwhile, () => storeResult(work, result, completedAt, cutOff))
}

/**
 * Stores the result of a finished task. It counts as approved work of its agent, until the user says otherwise. On a
 * full disk this is tried again, and then writes the same file.
 */
function storeResult(work: Work, result: string, completedAt: string, cutOff?: string): void {
  const { taskId, agent, text } = work
  const told = withCutOff(result, cutOff)
  const artifactPath = storeArtifact(work, told, completedAt)
  db.transaction(() => {
    const meta = getTask(taskId)?.meta
    const done = updateTask(taskId, {
      status: 'done',
      result,
      artifactPath,
      completedAt,
      meta: meta && { ...meta, cutOff },
    })
    incrementAgentTaskCount(agent.id)
    try {
      recordTaskOutcome(agent.id, 'approved', null, { taskId, taskText: text })
    } catch (error) {
      console.warn('[Trust] outcome not recorded:', error)
    }
    report(work, 'TaskCompleted', { mark: markOfWork(done) })
  })
  if (!isRefusalResponse(result)) remember(work, told)
}

/** Says in the text itself that it is incomplete, for files and notes, which are read without the task's record. */
export const withCutOff = (result: string, cutOff?: string): string =>
  cutOff ? `*Incomplete: ${cutOff}*\n\n${result}` : result

/** What the user reads below an answer that ends in the middle. */
export function whyCutOff(why: EarlyEnd, limit: number): string {
  switch (why) {
    case 'length':
      return `The answer reached its limit of ${limit.toLocaleString('en')} tokens and ends here. ${
        limit < MOST_TOKENS
          ? 'For longer ones, set “Max Tokens per Task” higher than that in Settings → Agents → Edit → AI Perms.'
          : 'It can’t be set higher: ask for less at once.'
      }`
    case 'full':
      return 'The model can hold no more, so the answer ends here. Ask for less at once, or choose a larger model.'
    case 'refused':
      return 'The model declined to go on. Word the request differently, or choose another model.'
  }
}

/**
 * Notes that a task has failed or was cancelled. What the model had written by then is kept: it may be most of the
 * answer, and has been paid for.
 */
export function recordFailure(work: Work, written: string, message: string, isCancelled: boolean): void {
  const outcome = isCancelled
    ? ({ status: 'cancelled', error: null } as const)
    : ({ status: 'error', error: message } as const)
  const end = { ...outcome, ...(written && { result: written }), completedAt: now() }
  endTask(work.taskId, end, () => {
    updateTask(work.taskId, end)
    report(work, isCancelled ? 'TaskCancelled' : 'TaskFailed', { error: message })
  })
}

/**
 * Writes the result to a file. If that fails the task is done all the same, since its record has the result as well.
 */
export function storeArtifact(
  {
    taskId,
    agent,
    text,
    adapter,
    model,
  }: Pick<Work, 'taskId' | 'agent' | 'text' | 'model'> & {
    readonly adapter: Pick<ProviderAdapter, 'name'>
  },
  result: string,
  createdAt: string,
): string | null {
  const line = { agent: agent.name, taskId: taskId.slice(0, 8) }
  try {
    const path = writeArtifact(
      {
        taskId,
        agentName: agent.name,
        agentId: agent.id,
        taskText: text,
        provider: adapter.name,
        model,
        createdAt,
      },
      result,
    )
    sessionLog('TASK_COMPLETED', { ...line, artifact: basename(path) })
    return path
  } catch (error) {
    const { message } = error as Error
    console.warn('[Artifact] Failed to write artifact:', message)
    sessionLog('TASK_COMPLETED', { ...line, artifactError: message })
    return null
  }
}

function remember(
  { taskId, agent, text, adapter, model, providerId, projectId }: Work,
  result: string,
): void {
  const { id: agentId, name: agentName } = agent
  const isLocal = adapter.type === 'local' && !isNamedCloud(model)
  const by = { provider: adapter.name, providerId, isLocal }
  rememberTask({ taskId, agentId, agentName, taskText: text, result, ...by }, projectId)
}

function report(
  { taskId, agent }: Work,
  type: AppEventType,
  details: Readonly<Record<string, string | undefined>> = {},
): void {
  const { workspaceId, name: agentName } = agent
  addEvent({ workspaceId, type, payload: { taskId, agentName, ...details } })
}

const now = () => new Date().toISOString()
