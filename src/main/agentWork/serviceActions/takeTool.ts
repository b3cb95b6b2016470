import type { MCPTool } from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { oneLine } from '../../frame/storage/index.ts'
import {
  answerWithFailover,
  type CallOptions,
  type ChatMessage,
  chooseTool,
  isObject,
  objectIn,
  resolveProvider,
  type Whose,
} from '../../models/asking/index.ts'
import { nameOfPlace } from '../../services/connections/index.ts'
import type { Input } from './action.ts'
import { hasChanged, type JobSoFar } from './job.ts'

/** A model has looked, and none of what is offered does what the job asks for. */
export class NothingFits extends ExplainedError {}

/** No model could say what is to be done: it announces something instead, or can't hold the list. */
export class Unchosen extends NothingFits {}

/** What a model has taken, and whose model it is. */
export interface Taken {
  readonly toolName: string
  readonly toolInput: Input
  readonly provider: string
}

/**
 * Whether the model that does the agent's other work is made for it. Otherwise that one still chooses: what stays on this
 * computer isn't shown to a paid provider because that would choose better.
 */
export const canModelChooseTools = ({ agent, providerId }: Whose): boolean =>
  resolveProvider('text', { caller: 'acting', agent, providerId })?.adapter.selectTool !== undefined

/** Has a model take one of several tools for a task, whether it knows of such things or not. */
export async function haveModelTakeTool(
  tools: readonly MCPTool[],
  task: string,
  job: JobSoFar,
  signal: AbortSignal,
  canShorten = false,
): Promise<Taken> {
  let provider = ''
  const options: CallOptions = {
    ...callOptionsFor(job, signal),
    canShorten,
    caller: job.isStep ? 'mcpToolSelect:workflow' : 'mcpToolSelect',
    onProvider: ({ vendor }) => (provider = vendor),
  }
  const chosen = canModelChooseTools(job)
    ? await chooseTool(tools, task, options).catch(error => {
        signal.throwIfAborted()
        // Its user may have removed that provider while it was busy, and the next one knows nothing of tools.
        if (canModelChooseTools(job)) throw error
        return null
      })
    : null
  // Servers of the user's own take tools for models that are never shown them, and say nothing of it.
  const taken = chosen ?? (await nameTool(tools, task, job, options))
  return { ...taken, provider }
}

const INSTEAD = 'Say it in other words, or move a more capable provider to the top in Settings → Providers.'

/** The failure where no action could be chosen. `why` is a sentence for the user, if more is known. */
export function nothingChosenError(message: string, job: JobSoFar, why = INSTEAD): Unchosen {
  const [further, other] = hasChanged(job) ? ['further action', 'nothing else'] : ['action', 'nothing']
  const sentence = `The model could choose no ${further} in ${nameOfPlace(job)}, so ${other} was changed. ${why}`
  return new Unchosen(message, sentence)
}

/** Options for requests about a job. They go to the same provider as the agent's other work. */
export const callOptionsFor = ({ agent, providerId, model }: JobSoFar, signal: AbortSignal): CallOptions => ({
  agent,
  providerId,
  model,
  signal,
  prefersDefaultModel: true,
})

const needed = (fields: unknown): string =>
  Array.isArray(fields) && fields.length > 0 ? ` (never leave out ${fields.join(', ')})` : ''

const UNNAMED = 'That names none of the tools, so nothing was done. Answer with ONLY the JSON object.'

/** Has a model that doesn't know tools, or has taken none, write down which one it chooses. */
async function nameTool(tools: readonly MCPTool[], task: string, job: JobSoFar, options: CallOptions) {
  const content = [
    'Choose the one tool that does the task below, whatever language it is in. Answer with ONLY a JSON object:',
    '{"tool": "its name, exactly as listed", "input": {"field": "value"}}',
    '',
    'Tools:',
    // A line break in what a server says would begin a line of its own, such as another task.
    ...tools.map(({ name, description, inputSchema: { properties = {}, required } }) =>
      oneLine(`- ${name}: ${description}. Fields${needed(required)}: ${JSON.stringify(properties)}`),
    ),
    '',
    `Task: ${task}`,
  ].join('\n')
  let messages: readonly ChatMessage[] = [{ role: 'user', content }]
  // Small models like to announce what they are going to do. Asked once more, they mostly write it down.
  for (let tries = 0; tries < 2; tries++) {
    const said = await answerWithFailover('text', { messages, maxTokens: 1024 }, options)
    const answer = objectIn(said)
    const toolName = typeof answer !== 'string' && tools.find(({ name }) => name === answer.tool)?.name
    if (toolName) return { toolName, toolInput: isObject(answer.input) ? answer.input : {} }
    messages = [...messages, { role: 'assistant', content: said }, { role: 'user', content: UNNAMED }]
  }
  throw nothingChosenError('Model named no tool', job)
}
