/*
 * Has a model rewrite a text and hands back both versions. The text itself travels in the system
 * prompt, while the user message is a fixed order to begin. askForAll settles on whose behalf
 * writeText asks, and a failure on the way ends in the original text.
 */
import type { EnhanceRequest, EnhanceResult } from '../../../contract/index.ts'
import type { CallOptions } from '../asking/index.ts'
import { buildSystemPrompt } from './enhancerPrompts.ts'
import { askForAll } from './taskRouter.ts'
import { whoseRequest } from './whoseRequest.ts'
import { writeText } from './writeText.ts'

const START =
  'Transform the INPUT DATA now. Output only the transformed prompt, starting immediately with the first word.'

/** Rewrites a text for the model or agent that is to read it. If no model answers, the text stays as it is. */
export async function enhance(
  request: EnhanceRequest,
  options: Omit<CallOptions, 'agent'> = {},
): Promise<EnhanceResult> {
  const { content } = request
  try {
    const asked = {
      systemPrompt: buildSystemPrompt(request),
      messages: [{ role: 'user', content: START }],
      maxTokens: 1024,
    } as const
    // The options are spread last, so what they hold wins over the values before them.
    const optimized = await askForAll(content, whoseRequest(request), whose =>
      writeText(asked, { caller: 'enhancePrompt', ...whose, ...options }),
    )
    return { original: content, optimized, provider: 'resolved' }
  } catch (error) {
    // Errors from building the prompt or choosing whom to ask land here as well, and provider
    // 'none' tells the caller that nothing was rewritten.
    console.warn('[Enhancer] The text stays as it was:', error)
    return { original: content, optimized: content, provider: 'none' }
  }
}
