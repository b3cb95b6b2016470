import type { ChatMessage, ChatRequest } from './types.ts'

export const conversation = ({ messages }: ChatRequest) =>
  messages.flatMap(({ role, content }) => (role === 'system' ? [] : [{ role, content }]))

/** For vendors that take the system prompt as the first message. */
export function withSystemPrompt(request: ChatRequest): ChatMessage[] {
  const { systemPrompt } = request
  return [
    ...(systemPrompt ? [{ role: 'system' as const, content: systemPrompt }] : []),
    ...conversation(request),
  ]
}

export const toolTask = (instruction: string) =>
  ({ role: 'user', content: `Use the available tools to complete this task: ${instruction}` }) as const
