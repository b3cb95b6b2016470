/*
 * Sends one user message to a text model, with a shorter prompt in reserve for a model that can't
 * hold it.
 */
import { answerWithFailover, type ModelRequest, type WorkOptions } from '../../models/asking/index.ts'

export const CALLER = 'agentMemoryManager'

const asking = (content: string, maxTokens: number): ModelRequest => ({
  messages: [{ role: 'user', content }],
  maxTokens,
})

export const askModel = (
  content: string,
  maxTokens: number,
  whose: Pick<WorkOptions, 'agent' | 'shows'>,
  /** A shorter prompt, for a model that can't hold the first. */
  shorter?: string,
): Promise<string> =>
  answerWithFailover('text', asking(content, maxTokens), {
    caller: CALLER,
    ...whose,
    checkMaterialChange: false,
    // Once the shorter prompt was sent, the content equals it, so this gives undefined and doesn't
    // offer it again.
    shorten: ({ messages }) =>
      shorter && messages[0]?.content !== shorter ? asking(shorter, maxTokens) : undefined,
  })
