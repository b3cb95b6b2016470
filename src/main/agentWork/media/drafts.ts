/*
 * Expands a short instruction into a full prompt for an image or video, or into the words for a
 * voice to read. A task is created first, so the text can be streamed under its ID while the model
 * writes; the final text or the error is then stored in that task. Failures while drafting are
 * returned as a result and not thrown.
 */
import type { Agent, OkResult, PromptDraftRequest } from '../../../contract/index.ts'
import { ExplainedError, forUser } from '../../frame/errors/index.ts'
import { CANCELLED } from '../../frame/work/index.ts'
import { answerWithFailover } from '../../models/asking/index.ts'
import { getAgent } from '../../records/agents/index.ts'
import { updateTask } from '../../records/tasks/index.ts'
import { broadcastStreamChunk, runTaskWork } from '../dispatch/index.ts'
import { newMediaTask } from './records.ts'
import { withDetails } from './video/details.ts'

/**
 * Keyed by the request's outputType. Each prompt forbids a preamble, since the whole answer is
 * stored as the draft.
 */
const SYSTEM_PROMPTS: ReadonlyMap<string, string> = new Map([
  [
    'video',
    `You are a creative director specializing in video generation prompts for AI video models.
Expand the user's brief instruction into a detailed, vivid generation prompt. Include: camera angle, motion, lighting, atmosphere, style, duration context, color palette. Keep it under 200 words. Output ONLY the expanded prompt — no preamble, no explanation.`,
  ],
  [
    'audio',
    `You write texts that a synthetic voice reads aloud, word for word.
Expand the user's brief instruction into the complete text that listeners are to hear, with any key phrases. Set the tone by the choice of words alone: whatever else you write, such as directions for the voice, speakers' names, headings, sound effects or Markdown, would be read aloud too. Keep it under 150 words. Output ONLY the words to be spoken — no preamble, no explanation, no quotation marks.`,
  ],
  [
    'image',
    `You are a creative director specializing in image generation prompts for AI image models.
Expand the user's brief instruction into a detailed, vivid generation prompt. Include: composition, lighting, style (photorealistic/illustration/etc), color palette, mood, camera lens/angle if relevant. Keep it under 150 words. Output ONLY the expanded prompt — no preamble, no explanation.`,
  ],
])

/** Has a model write the full prompt for media, and keeps it as a draft. Each refinement is a draft of its own. */
export async function draftGenerationPrompt(asked: PromptDraftRequest): Promise<Drafted> {
  const agent = getAgent(asked.agentId)
  if (!agent) return { ok: false, error: 'Agent not found' }
  // withDetails is applied to video alone, and before the task is created, so task and model get
  // the same request.
  const request = asked.outputType === 'video' ? withDetails(asked) : asked
  const task = newMediaTask(agent, request, request.outputType, 'draft')
  return runTaskWork(agent, task, signal => draft(agent, task.id, request, signal))
}

/**
 * When the agent isn't found, no task exists yet, hence the optional taskId on failure.
 */
type Drafted = OkResult<{ taskId: string }, { taskId?: string }>

async function draft(
  agent: Agent,
  taskId: string,
  request: PromptDraftRequest,
  signal: AbortSignal,
): Promise<Drafted> {
  const { outputType, instruction, refinementContext, providerId } = request
  const content = refinementContext
    ? `Previous draft:\n${refinementContext}\n\nRefinement request: ${instruction}`
    : instruction
  try {
    const answer = await answerWithFailover(
      'text',
      {
        messages: [{ role: 'user', content }],
        systemPrompt: SYSTEM_PROMPTS.get(outputType),
        maxTokens: 512,
      },
      {
        caller: 'agent:draftExpand',
        agent,
        providerId,
        signal,
        onText: text => broadcastStreamChunk(taskId, text, false),
      },
    )
    const result = answer.trim()
    // Thrown inside the try, so an answer of nothing but spaces is stored as an error like any
    // other failure.
    if (!result) throw new ExplainedError('The model gave no text. Try again.')
    updateTask(taskId, { result })
    return { ok: true, taskId }
  } catch (failure) {
    // Asks the signal and not the error, so whatever fails after a cancellation counts as
    // cancelled. No result is written then.
    const error = signal.aborted ? CANCELLED : forUser(failure, 'agent:draftGenerationPrompt')
    updateTask(taskId, signal.aborted ? { status: 'cancelled' } : { status: 'error', result: error })
    return { ok: false, taskId, error }
  } finally {
    // Ends the stream on success, failure and cancellation alike, after the task has been updated.
    broadcastStreamChunk(taskId, '', true)
  }
}
