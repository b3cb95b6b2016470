import type { SuccessResult } from '../../contract/index.ts'
import { getAgent } from '../agents/index.ts'
import { forUser } from '../messages/index.ts'
import { type ChatRequest, providerRegistry } from '../models/index.ts'
import { activeDispatches, addDispatch, removeDispatch } from './active.ts'
import { atWork } from './atWork.ts'
import { recordFailure, recordResult, recordStart, recordUsage, type Work } from './records.ts'
import { broadcastStreamChunk, broadcastThinkingChunk } from './stream.ts'
import { systemPromptFor } from './systemPrompt.ts'

/** A task for one agent, with the provider and the model that the caller chose. */
export interface AiDispatchRequest {
  readonly taskId: string
  readonly agentId: string
  readonly text: string
  readonly providerId: string
  readonly model: string
  readonly tools?: ChatRequest['tools']
  /** Whose memory the result belongs to. */
  readonly projectId?: string | null
}

/** Runs the task to its end. All windows see the answer being written, and the task's record tells how it went. */
export async function runAiDispatch(request: AiDispatchRequest): Promise<SuccessResult<{ result: string }>> {
  const { taskId, agentId, providerId } = request
  const agent = getAgent(agentId)
  if (!agent) return failure(`Agent ${agentId} not found`)
  const adapter = providerRegistry.get(providerId)
  if (!adapter) return failure(`Provider ${providerId} not loaded — check API key`)
  if (activeDispatches.has(taskId)) return failure('This task is running already.')

  return atWork(agentId, () => run({ ...request, agent, adapter }))
}

async function run(work: Work): Promise<SuccessResult<{ result: string }>> {
  const { taskId } = work
  const signal = addDispatch(taskId)
  let result = ''
  try {
    recordStart(work)
    for await (const piece of ask(work, signal)) {
      result += piece
      broadcastStreamChunk(taskId, piece, false)
    }
    signal.throwIfAborted()
    recordResult(work, result)
    return { success: true, result }
  } catch (error) {
    const message = forUser(error, 'ai:dispatch')
    recordFailure(work, result, message, signal.aborted)
    return failure(message)
  } finally {
    removeDispatch(taskId)
    broadcastStreamChunk(taskId, '', true)
  }
}

function ask({ taskId, text, model, tools, agent, adapter }: Work, signal: AbortSignal) {
  const request: ChatRequest = {
    model,
    messages: [{ role: 'user', content: text }],
    systemPrompt: systemPromptFor(agent, text),
    maxTokens: agent.aiPermissions.maxTokensPerTask,
    tools,
    onThinking: (thought, done) => broadcastThinkingChunk(taskId, thought, done),
    onUsage: usage => recordUsage(taskId, usage),
  }
  return adapter.chat(request, signal)
}

const failure = (error: string) => ({ success: false, error }) as const
