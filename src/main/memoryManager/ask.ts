import { answerWithFailover } from '../models/index.ts'

export const askModel = (content: string, maxTokens: number): Promise<string> =>
  answerWithFailover(
    'text',
    { messages: [{ role: 'user', content }], maxTokens },
    { caller: 'agentMemoryManager', checkMaterialChange: false },
  )
