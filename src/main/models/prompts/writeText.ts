import { ExplainedError } from '../../frame/errors/index.ts'
import { answerWithFailover, type CallOptions, type ModelRequest } from '../asking/index.ts'

/**
 * Asks for a text that is to replace another. It has to be complete: an empty answer or one that is cut off is a
 * failure.
 */
export async function writeText(request: ModelRequest, options: CallOptions): Promise<string> {
  let isCutOff = false
  const onCutOff = () => {
    isCutOff = true
  }
  const text = (await answerWithFailover('text', { ...request, onCutOff }, options)).trim()
  if (isCutOff) throw new ExplainedError('The new text broke off before its end. Yours stays as it was.')
  if (!text) throw new ExplainedError('The model gave no text. Try again.')
  return text
}
