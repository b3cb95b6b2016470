import { randomUUID } from 'node:crypto'
import { type HttpError, rootOf } from '../../../frame/http/index.ts'
import { failureIn, VendorFailure } from './failures.ts'
import type { ChatMessage, ChatRequest } from './types.ts'

interface Turn {
  readonly role: 'user' | 'assistant'
  readonly content: string
}

/**
 * The messages without blank ones, which some vendors refuse. Neighbours of the same side are joined: one vendor, and many
 * models that people run themselves, want user and assistant to take turns.
 */
export function messagesInTurn({ messages }: ChatRequest): Turn[] {
  const turns: Turn[] = []
  for (const { role, content } of messages) {
    if (role === 'system' || !content.trim()) continue
    const last = turns.at(-1)
    if (last?.role === role) turns[turns.length - 1] = { role, content: `${last.content}\n\n${content}` }
    else turns.push({ role, content })
  }
  return turns
}

/** For vendors that take the system prompt as the first message. */
export function withSystemPrompt(request: ChatRequest): ChatMessage[] {
  const { systemPrompt } = request
  return [
    ...(systemPrompt ? [{ role: 'system' as const, content: systemPrompt }] : []),
    ...messagesInTurn(request),
  ]
}

/**
 * What stands around a call of a tool that a model wasn't offered, as others write it into their text. Nobody else's text
 * that the model quotes can hold the same.
 */
export const CALL_MARKS = { opening: `\n<tool_call id="${randomUUID()}">`, closing: '</tool_call>' } as const

export const toolTask = (instruction: string) =>
  ({ role: 'user', content: `Use the available tools to complete this task: ${instruction}` }) as const

/**
 * Asks in the first way that the model takes. Models that think unasked refuse to be made to take a tool, unless they
 * don't think.
 */
export async function inSomeWay<Way, T>(
  [way, ...others]: readonly Way[],
  ask: (way: Way) => Promise<T>,
): Promise<T> {
  try {
    return await ask(way as Way)
  } catch (error) {
    // Whoever only passes requests on has the vendor's reason deep inside the answer.
    const { message, body = '' } = rootOf(error as Error) as Partial<HttpError>
    const isRefused = failureIn(error)?.fault === 'other' && /tool.?choice|thinking/i.test(message + body)
    if (others.length === 0 || !isRefused) throw error
    return inSomeWay(others, ask)
  }
}

/** About how many tokens the conversation takes. Hardly any language has more of them in its bytes. */
export const tokensOf = (request: ChatRequest): number =>
  Math.ceil(withSystemPrompt(request).reduce((sum, { content }) => sum + Buffer.byteLength(content), 0) / 3.5)

/** A short answer must find room, too. */
const SHORT_ANSWER = 500

const neededBy = (request: ChatRequest) => tokensOf(request) + (request.leastTokens ?? SHORT_ANSWER)

export const hasRoom = (request: ChatRequest, context: number): boolean => neededBy(request) <= context

/** A server on this computer drops what doesn't fit without a word, beginning with the instructions. */
export function requireRoom(name: string, request: ChatRequest, context: number): void {
  if (hasRoom(request, context)) return
  const needed = neededBy(request)
  const [holds, needs] = [context, needed].map(tokens => tokens.toLocaleString('en'))
  throw new VendorFailure(
    'length',
    `${name} holds ${holds} tokens, and this needs about ${needs}. Choose a model that holds more, or load it with more room.`,
  )
}
