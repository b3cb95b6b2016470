import { ExplainedError } from '../../../frame/errors/index.ts'
import { answerWithFailover, type ChatMessage, type Given, objectIn } from '../../../models/asking/index.ts'
import { agentsIn } from './seed.ts'

/** What was read from an answer: a value, or null if it can't be used, and its faults as sentences. */
export interface Reading<T> {
  readonly value: T | null
  readonly faults: readonly string[]
}

interface Question<T> {
  readonly systemPrompt: string
  readonly brief: string
  readonly maxTokens: number
  read(given: Given): Reading<T>
  /** Who answers, as the log says it. */
  readonly who: string
  /** What the user is waiting for. */
  readonly wanted: string
}

/** The time from opening the generator until the user leaves it. */
export interface Visit {
  readonly signal: AbortSignal
  /** Set when the user has agreed that a paid provider takes over, which counts until they leave. */
  mayCost?: boolean
}

export async function callModel(
  systemPrompt: string,
  messages: readonly ChatMessage[],
  maxTokens: number,
  visit: Visit,
): Promise<string> {
  const answer = await answerWithFailover(
    'text',
    { systemPrompt, messages, maxTokens },
    {
      caller: 'workflowGenerator',
      agent: null,
      shows: messages.flatMap(({ content }) => agentsIn(content)),
      signal: visit.signal,
      checkMaterialChange: !visit.mayCost,
      onConsent() {
        visit.mayCost = true
      },
    },
  )
  return answer.trim()
}

/** Asks a model. If its answer has faults it is told them, once, and the better of the two answers counts. */
export async function askWithCorrection<T>(question: Question<T>, visit: Visit): Promise<T> {
  const { systemPrompt, brief, maxTokens, who, wanted } = question
  const asked = { role: 'user', content: `BRIEF:\n${brief}` } as const
  const first = await callModel(systemPrompt, [asked], maxTokens, visit)
  const reading = readingOf(first, question)
  if (reading.value && reading.faults.length === 0) return reading.value

  console.warn(`[workflowGenerator] ${who} is asked again:`, reading.faults, first)
  const correction = [asked, { role: 'assistant', content: first || '…' }, corrected(reading.faults)] as const
  let second: Reading<T>
  try {
    second = readingOf(await callModel(systemPrompt, correction, maxTokens, visit), question)
  } catch (error) {
    if (visit.signal.aborted || !reading.value) throw error
    console.warn(`[workflowGenerator] ${who} gave no second answer:`, error)
    return reading.value
  }
  const isBetter = second.value && (!reading.value || second.faults.length <= reading.faults.length)
  const { value } = isBetter ? second : reading
  if (value) return value
  throw new ExplainedError(
    `${who} returned invalid JSON: ${reading.faults[0]}`,
    `The model answered twice, but not with ${wanted} that can be read. Try again, or use a larger model: see Settings → Providers.`,
  )
}

function readingOf<T>(answer: string, { read }: Question<T>): Reading<T> {
  const given = objectIn(answer)
  return typeof given === 'string' ? { value: null, faults: [given] } : read(given)
}

const corrected = (faults: readonly string[]): ChatMessage => ({
  role: 'user',
  content: `This answer can't be used:
${faults.map(fault => `- ${fault}`).join('\n')}
Correct it. Return ONLY the whole JSON object, with all of its steps.`,
})
