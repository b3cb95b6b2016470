import type { MCPTool } from '../../contract/index.ts'
import { nameOfService } from '../connections/index.ts'
import { ExplainedError } from '../errors/index.ts'
import {
  answerWithFailover,
  type CallOptions,
  chooseTool,
  isObject,
  objectIn,
  resolveProvider,
  type Whose,
} from '../models/index.ts'
import { asOutsideText, clip, firstPart } from '../text/index.ts'
import type { Input, Offer } from './action.ts'
import type { Job } from './job.ts'
import { CONTENT } from './parameters.ts'

export interface Choice<T extends Offer> {
  readonly offer: T
  readonly input: Input
  /** Whose model has chosen it. */
  readonly provider: string
}

/** Where a model wants all that was handed over, in place of copying it. */
const WHOLE = '{{INPUT}}'

/** A model has looked, and none of what is offered does what the job asks for. */
export class NothingFits extends ExplainedError {}

/** For a model that would otherwise have to take something. */
const NOTHING = {
  name: 'nothing_fits',
  description:
    'Take this when no other tool does what the task asks for, or when something is missing that only the user can say.',
  inputSchema: {
    type: 'object',
    properties: { reason: { type: 'string', description: 'One sentence to the user: what is missing.' } },
    required: ['reason'],
  },
}

/** Longer lists are first shown by their names: not every model holds them. */
const SHORT = 24_000
const LONGEST_INPUT = 20_000
/** How many tools every vendor takes at once, with room for one more. */
const MOST = 120

function noneFits(error: unknown): null {
  if (error instanceof NothingFits) return null
  throw error
}

/**
 * Has a model decide what is done for a job, and with what. Which action it is comes from the user's own words alone. Only
 * for one that can't delete or overwrite anything does the model read what was handed over.
 */
export async function choose<T extends Offer>(
  offers: readonly T[],
  job: Job,
  signal: AbortSignal,
): Promise<Choice<T>> {
  let provider = ''
  const ask = async (offered: readonly MCPTool[], task: string) => {
    const tools = [...offered, NOTHING]
    const options: CallOptions = {
      caller: job.isStep ? 'mcpToolSelect:workflow' : 'mcpToolSelect',
      agent: job.agent,
      providerId: job.providerId,
      signal,
      prefersDefaultModel: true,
      onProvider: ({ vendor }) => (provider = vendor),
    }
    const choice = canChoose(job)
      ? await chooseTool(tools, task, options)
      : await nameTool(tools, task, job.platformId, options)
    if (choice && choice.toolName !== NOTHING.name) return choice
    throw nothingChosen(job, choice?.toolInput.reason)
  }

  /** Of more tools than a vendor takes at once, the best ones of each part. */
  async function shortlist(): Promise<readonly T[]> {
    const found: T[] = []
    for (let at = 0; at < offers.length; at += MOST) {
      const part = offers.slice(at, at + MOST)
      const choice = await ask(part.map(byName), ownWords(job)).catch(noneFits)
      found.push(...part.filter(({ name }) => name === choice?.toolName))
    }
    return found
  }

  const few = offers.length > MOST ? await shortlist() : offers
  let [offer] = few
  if (few.length > 1) {
    const isWhole = !job.input && JSON.stringify(few).length < SHORT
    const { toolName, toolInput } = await ask(isWhole ? few : few.map(byName), ownWords(job))
    offer = few.find(({ name }) => name === toolName)
    if (offer && isWhole) return { offer, input: toolInput, provider }
  }
  if (!offer) throw nothingChosen(job)
  const { toolInput } = await ask([offer], ownWords(job) + handedOver(job, offer))
  return { offer, input: withInput(toolInput, offer, job), provider }
}

/**
 * Whether the model that does the agent's other work is made for it. Otherwise that one still chooses: what stays on this
 * computer isn't shown to a paid provider because that would choose better.
 */
export const canChoose = ({ agent, providerId }: Whose): boolean =>
  resolveProvider('text', { caller: 'acting', agent, providerId })?.adapter.selectTool !== undefined

/** Has a model that knows nothing of tools write down which one it takes. */
async function nameTool(tools: readonly MCPTool[], task: string, platformId: string, options: CallOptions) {
  const content = [
    'Choose the one tool that does the task below, whatever language it is in. Answer with ONLY a JSON object:',
    '{"tool": "its name, exactly as listed", "input": {"field": "value"}}',
    '',
    'Tools:',
    ...tools.map(
      ({ name, description, inputSchema: { properties = {} } }) =>
        `- ${name}: ${description}. Fields: ${JSON.stringify(properties)}`,
    ),
    '',
    `Task: ${task}`,
  ].join('\n')
  const request = { messages: [{ role: 'user' as const, content }], maxTokens: 1024 }
  const answer = objectIn(await answerWithFailover('text', request, options))
  const toolName = typeof answer !== 'string' && tools.find(({ name }) => name === answer.tool)?.name
  if (toolName) return { toolName, toolInput: isObject(answer.input) ? answer.input : {} }
  throw new ExplainedError(
    'Model named no tool',
    `The model couldn't choose what to do in ${nameOfService(platformId)}. Say it in other words, or move another ` +
      'provider than Ollama to the top in Settings → Providers.',
  )
}

const byName = ({ name, description }: Offer): MCPTool => ({
  name,
  description: clip(description, 200),
  inputSchema: { type: 'object', properties: {} },
})

function nothingChosen({ agent, platformId }: Job, reason?: unknown): NothingFits {
  const why = typeof reason === 'string' && reason.trim()
  return new NothingFits(
    'Model selected no tool',
    `${agent.name} found nothing to do in ${nameOfService(platformId)}: ` +
      (why ? clip(firstPart(why, 500), 400) : 'say more exactly what you want, and with what.'),
  )
}

function ownWords({ request, targetResourceId }: Job): string {
  const now = new Date()
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions()
  return [
    request,
    '',
    `(It is ${now.toLocaleString('en-GB', { dateStyle: 'full', timeStyle: 'short' })}, ${timeZone}.)`,
    ...(targetResourceId ? [`(It is about the one with the id ${targetResourceId}.)`] : []),
  ].join('\n')
}

function handedOver({ input }: Job, { effect }: Offer): string {
  if (!input) return ''
  const whole = `Where all of it is wanted, such as for a document's text, write ${WHOLE} in its place.`
  return effect === 'overwrites'
    ? `\n(An earlier step has handed over a text, which isn't shown here. ${whole})`
    : `\n(An earlier step has handed over the following text. ${whole})\n\n${asOutsideText(firstPart(input, LONGEST_INPUT))}`
}

function withInput(given: Input, { name, effect }: Offer, { input }: Job): Input {
  function filled(value: unknown, field: string): unknown {
    if (typeof value === 'string' && value.includes(WHOLE)) {
      // Where something could be deleted or overwritten, only a text can hold what was handed over.
      if (effect === 'overwrites' && !CONTENT.test(field)) throw unnamed(name)
      return value.replaceAll(WHOLE, () => input)
    }
    if (Array.isArray(value)) return value.map(each => filled(each, field))
    if (typeof value !== 'object' || value === null) return value
    return Object.fromEntries(Object.entries(value).map(([key, each]) => [key, filled(each, key)]))
  }
  return filled(given, '') as Input
}

const unnamed = (name: string) =>
  new ExplainedError(
    `The target of "${name}" would come from an earlier step`,
    `“${name}” may delete or overwrite something, so the step itself has to say what: by its instruction, or by its target.`,
  )
