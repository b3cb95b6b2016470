import { answerWithFailover, type CallOptions, type ModelRequest } from '../models/index.ts'

/** One completed text that is to replace another; a model that says nothing has failed. */
export async function writeText(request: ModelRequest, options: CallOptions): Promise<string> {
  const text = (await answerWithFailover('text', request, options)).trim()
  if (!text) throw new Error('The model gave no text. Try again.')
  return text
}
