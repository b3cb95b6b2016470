import { WEB_SEARCH } from '../../../contract/ai.ts'
import type { Agent, SuccessResult } from '../../../contract/index.ts'
import { ExplainedError, forUser } from '../../frame/errors/index.ts'
import { CANCELLED, isTaskUnderWay } from '../../frame/work/index.ts'
import {
  type ChatRequest,
  chatWith,
  chooseProvider,
  choosingAnew,
  isProviderGone,
  isTooLong,
  type ModelRequest,
  patienceHere,
  refusedAll,
  resolveProvider,
  untilTaken,
} from '../../models/asking/index.ts'
import { isRefusing } from '../../models/providers/index.ts'
import { getAgent } from '../../records/agents/index.ts'
import { getTask, hasOutsideWords, isEndWritten } from '../../records/tasks/index.ts'
import { withOpenAddresses } from '../../services/links/index.ts'
import { buildSkillPromptLayers } from '../skills/index.ts'
import { runTaskWork } from './atWork.ts'
import {
  NOT_STORED,
  recordFailure,
  recordProvider,
  recordResult,
  recordSearch,
  recordStart,
  recordUsage,
  type Work,
  whyCutOff,
} from './records.ts'
import { broadcastStreamChunk, broadcastThinkingChunk } from './stream.ts'
import { systemPromptFor } from './systemPrompt.ts'
import { endWriting, keepWritten, saveWritten } from './written.ts'

/** A task for one agent. An empty provider or model is left to the application, at every run anew. */
export interface AiDispatchRequest {
  readonly taskId: string
  readonly agentId: string
  readonly text: string
  readonly providerId: string
  readonly model: string
  readonly tools?: ChatRequest['tools']
  /** The project to whose memory the result belongs. */
  readonly projectId?: string | null
}

/** Runs the task to its end. All windows see the answer being written, and the task's record tells how it went. */
export async function runAiDispatch(request: AiDispatchRequest): Promise<SuccessResult<{ result: string }>> {
  const { taskId, agentId, text, providerId } = request
  const agent = getAgent(agentId)
  if (!agent) return failure(`Agent ${agentId} not found`)
  const assign = (): Work => {
    const { adapter, config } = chooseProvider('text', { caller: 'ai:dispatch', agent, providerId })
    return { ...request, agent, adapter, model: request.model || config.defaultModel }
  }
  let work: Work
  try {
    work = assign()
  } catch (error) {
    return failure(forUser(error, 'ai:dispatch'))
  }
  if (isTaskUnderWay(taskId)) return failure('This task is running already.')
  if (!isEndWritten(taskId)) return failure(NOT_STORED)
  return runTaskWork(agent, { id: taskId, text }, signal => run(work, assign, signal))
}

async function run(
  work: Work,
  assign: () => Work,
  signal: AbortSignal,
): Promise<SuccessResult<{ result: string }>> {
  const { agent, taskId } = work
  let result = ''
  let cutOff: string | undefined
  /** The pages that a search of the web has found. */
  let found: readonly string[] | undefined
  let answering = work
  const begin = () => {
    const { adapter } = answering
    if (isProviderGone(adapter.id, work)) {
      const next = assign()
      if (adapter.type === 'local' && next.adapter.type === 'cloud') {
        throw new ExplainedError(
          `${adapter.name} was removed or switched off, or ${agent.name} may no longer use it. Try again, and ` +
            `${next.adapter.name} does this task: that costs money, and the text leaves your computer.`,
        )
      }
      if (result) notes.onNewAnswer()
      answering = next
      recordProvider(answering)
    }
    return ask(answering, notes, signal)
  }
  const notes: Notes = {
    onCutOff(limit, why) {
      cutOff = whyCutOff(why, limit)
    },
    onNewAnswer() {
      result = ''
      // It may have been stored already, and would stay if nothing follows.
      keepWritten(taskId, result)
      saveWritten()
      broadcastStreamChunk(taskId, '\n\n', false)
    },
    onOtherModel(model) {
      answering = { ...answering, model }
    },
    onSearched(pages) {
      found = pages
      recordSearch(taskId)
    },
  }
  try {
    recordStart(work)
    for await (const piece of choosingAnew(begin)) {
      result += piece
      keepWritten(taskId, result)
      broadcastStreamChunk(taskId, piece, false)
    }
    signal.throwIfAborted()
    const isFromOutside = hasOutsideWords(work.text)
    if (found || isFromOutside) {
      const [fromUser, now] = isFromOutside ? [[], [work.text]] : [[work.text], []]
      result = withOpenAddresses(result, { fromUser, now: [...now, (found ?? []).join('\n')], before: [] })
    }
    recordResult(answering, result, cutOff)
    return { success: true, result }
  } catch (error) {
    const message = signal.aborted ? CANCELLED : whyFailed(error, answering)
    recordFailure(answering, result, message, signal.aborted)
    return failure(message)
  } finally {
    endWriting(taskId)
  }
}

/**
 * Why a task has failed. If it was too long, the agent's own files or skills may be the reason: they go out with each
 * task, and the user doesn't see them.
 */
function whyFailed(error: unknown, work: Work): string {
  const { agent, taskId, text } = work
  const reason = `${forUser(error, 'ai:dispatch')}${whoElse(error, work)}`
  if (!isTooLong(error) || systemPromptFor(agent, text, getTask(taskId)).length <= text.length) return reason
  const { alwaysLayer, injectedBodies } = buildSkillPromptLayers(agent.id, text, 0)
  const shortest = systemPromptFor(agent, text, getTask(taskId), true, 0)
  if ((alwaysLayer.length + injectedBodies.length) * 2 > shortest.length) {
    return `${reason} Most of it comes from ${agent.name}’s skills, which you can remove in Settings → Skills.`
  }
  return `${reason} Most of it comes from ${agent.name}’s own files, which you can shorten in Settings → Agents.`
}

/** Names another provider that could do the task. It isn't asked by itself: a task keeps its provider. */
function whoElse(error: unknown, { agent, adapter, providerId }: Work): string {
  if (!refusedAll(error)) return ''
  const other = resolveProvider('text', { caller: 'ai:dispatch', agent, excludeIds: [adapter.id] })
  if (!other || isRefusing(other.config.id)) return ''
  const { name, type } = other.config
  const goesThere = !providerId && (adapter.type === 'cloud' || type === 'local')
  return ` ${name} is ready${goesThere ? ': try again, and it does this task' : ''}.`
}

type Notes = Required<Pick<ChatRequest, 'onCutOff' | 'onNewAnswer' | 'onOtherModel' | 'onSearched'>>

function ask(work: Work, { onNewAnswer, ...notes }: Notes, signal: AbortSignal) {
  const { taskId, text, model, agent, adapter } = work
  // The task may have waited for its provider, and its agent lost a right meanwhile.
  const { allowedTools } = (getAgent(agent.id) ?? agent).aiPermissions
  const isLost = (name: string) =>
    agent.aiPermissions.allowedTools.includes(name) && !allowedTools.includes(name)
  const tools = work.tools?.filter(({ name }) => !isLost(name))
  // One always searches, and all others ignore the tool.
  const canSearch =
    adapter.vendor === 'perplexity' ||
    (adapter.vendor === 'anthropic' && tools?.some(({ name }) => name === WEB_SEARCH.name))
  const request = { ...requestForTask(agent, taskId, text, text, canSearch), model, tools, ...notes }
  const shorten = shortener(agent, taskId, text, canSearch)
  const asking = { patience: patienceHere(true), providerId: adapter.id, work, signal, drop: onNewAnswer }
  return untilTaken(adapter, asking, () =>
    chatWith(adapter, model, request, { shorten, signal, onNewAnswer }),
  )
}

/** Below this, even of hundreds of skills only one is left. */
const LEAST_SHARE = 1 / 1024

/**
 * Makes a request shorter for a model that can't hold all that the agent has noted. Where that isn't enough, half of the
 * skills go without their guidance each time.
 */
export const shortener =
  (agent: Agent, taskId: string, text: string, canSearch = false) =>
  (request: ModelRequest): ModelRequest | undefined => {
    const task = getTask(taskId)
    for (let share = 1; share >= LEAST_SHARE; share /= 2) {
      const systemPrompt = systemPromptFor(agent, text, task, true, share, canSearch)
      if (systemPrompt.length < (request.systemPrompt?.length ?? 0)) return { ...request, systemPrompt }
    }
    return undefined
  }

/**
 * What a model is asked for a task, in the name of its agent. All windows see what it thinks. `content` is what it
 * reads, if that differs from the task's text.
 */
export function requestForTask(
  agent: Agent,
  taskId: string,
  text: string,
  content = text,
  canSearch = false,
): ModelRequest {
  const used = { inputTokens: 0, outputTokens: 0 }
  return {
    messages: [{ role: 'user', content }],
    systemPrompt: systemPromptFor(agent, text, getTask(taskId), false, 1, canSearch),
    maxTokens: agent.aiPermissions.maxTokensPerTask,
    needsText: true,
    onThinking: (thought, done) => broadcastThinkingChunk(taskId, thought, done),
    // A model can be asked more than once for one task, so its use is added up.
    onUsage(usage) {
      if (!usage) return
      used.inputTokens += usage.inputTokens
      used.outputTokens += usage.outputTokens
      recordUsage(taskId, used)
    },
  }
}

const failure = (error: string) => ({ success: false, error }) as const
