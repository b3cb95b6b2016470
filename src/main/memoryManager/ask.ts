import { answerWithFailover, type WorkOptions } from '../models/index.ts'

export const CALLER = 'agentMemoryManager'

export const askModel = (
  content: string,
  maxTokens: number,
  whose: Pick<WorkOptions, 'agent' | 'shows'>,
): Promise<string> =>
  answerWithFailover(
    'text',
    { messages: [{ role: 'user', content }], maxTokens },
    { caller: CALLER, ...whose, checkMaterialChange: false },
  )
